import { larkProvider, type DocumentProvider } from './provider.js';

/** What the app that receives comments may do, and what it hears of. */
export const commentEvent = 'drive.notice.comment_add_v1';

export const tenantIdentityScope = 'tenant:tenant:readonly';
const commentScopes = [
  'application:application:self_manage',
  'docs:document.comment:read',
  'drive:drive.metadata:readonly',
];
const receiverScopes = [
  ...commentScopes,
  'docx:document:readonly',
  'wiki:node:read',
  'sheets:spreadsheet:readonly',
  'slides:presentation:read',
  'board:whiteboard:node:read',
  'bitable:app:readonly',
];
/** For reminders: to send messages, and to find whom they go to. */
const reminderScopes = ['im:message:send_as_bot', 'contact:user.id:readonly'];

/** Without these no comment can be received. */
export const requiredScopes: readonly string[] = [...commentScopes, tenantIdentityScope];

/** What a new app asks for. Lark has no slides and whiteboards. */
export function registrationScopes(provider: DocumentProvider): string[] {
  const scopes = [...receiverScopes, tenantIdentityScope, ...reminderScopes];
  return provider === 'lark' ? scopes.filter((scope) => !/^(slides|board):/.test(scope)) : scopes;
}

/** A wider scope that includes it. */
const wider: Readonly<Record<string, string>> = {
  'wiki:node:read': 'wiki:wiki:readonly',
  'docx:document:readonly': 'docx:document',
  'im:message:send_as_bot': 'im:message',
};

export const isGranted = (scope: string, granted: ReadonlySet<string>) =>
  granted.has(scope) || granted.has(wider[scope] ?? '');

/** Where the app's owner sets up what it hears of. */
export const consoleAddress = (provider: DocumentProvider, appId: string) =>
  `${larkProvider(provider).api}/app/${appId}/event`;
