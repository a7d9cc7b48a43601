import { defineAsyncComponent } from 'vue';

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

/** Nothing is said in the first moments, so the page starts without it. */
const kit = import('vue-sonner');

export const Toaster = defineAsyncComponent(async () => (await kit).Toaster);

export const pageToasts: Toasts = {
  success: (text, options) => void kit.then(({ toast }) => toast.success(text, options)),
  error: (text, options) => void kit.then(({ toast }) => toast.error(text, options)),
  dismiss: (id) => void kit.then(({ toast }) => toast.dismiss(id)),
};
