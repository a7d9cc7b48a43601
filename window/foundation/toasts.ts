import { defineAsyncComponent, defineComponent, h, onMounted } from 'vue';
import type { ToasterProps } from 'vue-sonner';

export interface ToastOptions {
  /** A toast with the id of an earlier one takes its place. */
  id?: string;
  description?: string;
  /** In milliseconds. */
  duration?: number;
  action?: { label: string; onClick(): void };
}

/** Takes texts that are already in the display language. */
export interface Toasts {
  success(text: string, options?: ToastOptions): void;
  error(text: string, options?: ToastOptions): void;
  dismiss(id: string): void;
}

/** Hardly anything is said in the first moments, so the page starts without it. */
const kit = import('vue-sonner');

let markReady: () => void;
/** What is said before somebody listens would be lost. */
const ready = new Promise<void>((resolve) => (markReady = resolve));

export const Toaster = defineAsyncComponent(async () => {
  const { Toaster: Shown } = await kit;
  return defineComponent<ToasterProps>((_, { attrs }) => {
    onMounted(markReady);
    return () => h(Shown, attrs as ToasterProps);
  });
});

async function say(speak: (toast: (typeof import('vue-sonner'))['toast']) => unknown) {
  await ready;
  speak((await kit).toast);
}

export const pageToasts: Toasts = {
  success: (text, options) => void say((toast) => toast.success(text, options)),
  // Two that come together take time to read.
  error: (text, options) => void say((toast) => toast.error(text, { duration: 10_000, ...options })),
  dismiss: (id) => void say((toast) => toast.dismiss(id)),
};
