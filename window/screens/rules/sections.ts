/*
 * Lists the rule sections that can be edited for each platform and works out which text counts for
 * one. A section's key is also its key in the rules: a plain name such as `github`, or
 * `platform/kind/comment` for the handling of comments. `effectiveRule` reads a text with its
 * fallbacks, and `withDefault` takes back the edit of one section. An unknown platform has no
 * sections, and its first section is ''.
 */
import type { Rules } from '../../../app/lib/contracts/openclaw/rules.js';
import {
  defaultFeishuCommentRule,
  defaultRules,
  isPlatformSection,
} from '../../../app/lib/domain/openclaw/collaboration-rules.js';

export interface Section {
  key: string;
  label: string;
}

const section = (key: string, label: string): Section => ({ key, label });

/**
 * The section for all kinds comes first, then the kinds in the order given: `lark/all/comment`,
 * then `lark/docx/comment` and so on.
 */
const documents = (platform: string, kinds: Record<string, string>) => [
  section(`${platform}/all/comment`, '默认评论处理'),
  ...Object.entries(kinds).map(([kind, label]) => section(`${platform}/${kind}/comment`, label)),
];

const platforms = new Map<string, readonly Section[]>([
  ['', [section('common', '公共规则')]],
  ['browser', [section('browser', '网页协作默认说明')]],
  ['github', [section('github', 'GitHub 创建成果')]],
  ['clickup', [section('clickup', '任务创建与自动关联')]],
  ['frameio', [section('frameio', '文件上传与自动关联')]],
  ['gitee', [section('gitee', 'Gitee 创建成果'), section('gitee/all/comment', 'PR 与行评论处理')]],
  ['gitlab', [section('gitlab', 'GitLab 创建成果'), section('gitlab/all/comment', 'MR 与讨论处理')]],
  ['google', [section('google', 'Google Drive 创建成果'), section('google/all/comment', '评论与讨论处理')]],
  ['notion', [section('notion', 'Notion 创建成果'), section('notion/all/comment', '评论与讨论处理')]],
  [
    'lark',
    [
      section('lark', 'Lark 创建成果'),
      ...documents('lark', { docx: '云文档', sheet: '电子表格', bitable: 'Base 与看板' }),
    ],
  ],
  [
    'feishu',
    [
      section('feishu', '飞书创建成果'),
      ...documents('feishu', {
        docx: '云文档',
        sheet: '电子表格',
        slides: '幻灯片',
        whiteboard: '画板',
        bitable: '多维表格',
      }),
    ],
  ],
]);

export const sectionsOf = (platform: string): readonly Section[] => platforms.get(platform) ?? [];

/** What people come for: how comments are handled, where there is a choice. */
export const firstSection = (platform: string): string =>
  sectionsOf(platform).find(({ key }) => key === `${platform}/all/comment`)?.key ?? sectionsOf(platform)[0]?.key ?? '';

/** The text that counts for a section: its own, or the one that stands for all kinds of its platform. */
export function effectiveRule(rules: Rules, key: string): string {
  // An empty string counts as a text of its own and stops the fallback; a missing key doesn't.
  if (rules[key] !== undefined || !key.endsWith('/comment')) return rules[key] ?? '';
  // Without its own text, `feishu/docx/comment` takes `feishu/all/comment`, and then the built-in
  // default, which serves every platform here.
  return rules[`${key.split('/')[0]}/all/comment`] ?? defaultFeishuCommentRule;
}

/**
 * Platform sections get their default text written in; other keys are removed, so that
 * `effectiveRule` falls back again. The rules passed in stay unchanged.
 */
export function withDefault(rules: Rules, key: string): Rules {
  if (isPlatformSection(key)) return { ...rules, [key]: defaultRules[key] };
  const { [key]: _, ...rest } = rules;
  return rest;
}
