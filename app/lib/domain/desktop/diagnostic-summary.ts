/*
 * Builds the one-line summary of a log export, with its scope, number of entries and size in
 * bytes, from a table with one function per display language.
 */
import type { DisplayLocale } from '../../contracts/profile.js';

export type ExportScope = 'all' | 'page';

type Summary = (scope: ExportScope, total: number, bytes: number) => string;

/**
 * Only exactly 1 takes the singular, so zero reads '0 entries'. The Chinese text has no plural
 * forms and doesn't use it.
 */
const counted = (count: number, one: string, many: string) => `${count} ${count === 1 ? one : many}`;

const summaries: Record<DisplayLocale, Summary> = {
  'zh-CN': (scope, total, bytes) =>
    `${scope === 'all' ? '全部保留日志' : '当前显示页'}：${total} 条，${bytes} 字节；已脱敏`,
  en(scope, total, bytes) {
    const [records, size] = [counted(total, 'entry', 'entries'), counted(bytes, 'byte', 'bytes')];
    return `${scope === 'all' ? 'All retained logs' : 'Current page'}: ${records}, ${size}; sensitive values redacted`;
  },
};

/** What the save dialog says about the file it is about to write. */
export const diagnosticExportSummary = (scope: ExportScope, total: number, bytes: number, locale: DisplayLocale) =>
  summaries[locale](scope, total, bytes);
