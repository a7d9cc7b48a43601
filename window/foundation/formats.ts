import { computed } from 'vue';
import { displayLanguage } from './translation.js';

/** Dates in the display language. To make a format takes as long as hundreds of its uses. */
export function dateFormat(options: Intl.DateTimeFormatOptions): (date: Date | number) => string {
  const format = computed(() => new Intl.DateTimeFormat(displayLanguage.value, options));
  return (date) => format.value.format(date);
}

const shortTime = dateFormat({
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** Month, day and time in the display language. Numbers are Unix seconds. */
export function formatShortTime(value: unknown): string {
  if (!value) return '—';
  const date = new Date(typeof value === 'number' ? value * 1000 : (value as string));
  if (Number.isNaN(date.getTime())) return '—';
  return shortTime(date);
}

export const formatCount = (value: unknown): string =>
  Number.isFinite(value) ? (value as number).toLocaleString(displayLanguage.value) : '—';

const mebibyte = 1_048_576;

export function formatSize(bytes = 0): string {
  if (bytes < mebibyte) return `${Math.round(bytes / 1024)} KiB`;
  return `${(bytes / mebibyte).toFixed(1)} MiB`;
}
