import { homedir } from 'node:os';
import { join } from 'node:path';
import { codeOf, systemCode } from '../../../contracts/failure.js';

/** Where macOS keeps them. Both need the user's permission. */
export const notificationPaths = (home = homedir()) => ({
  mac: join(home, 'Library/Group Containers/group.com.apple.usernoted/db2/db'),
  iphone: join(home, 'Library/Group Containers/group.com.apple.UserNotifications/Library/UserNotifications/Remote'),
});

/** Why notifications can't be read, as the window explains it. */
export function notificationFailure(error: unknown): string {
  const [code = '', message] = [systemCode(error), codeOf(error)];
  const denied = /authorization denied|permission denied|operation not permitted/i.test(message);
  if (code === 'EACCES' || code === 'EPERM' || denied) return 'permission_required';
  if (code === 'ENOENT') return 'store_missing';
  if (message === 'notification_store_format' || /no such (?:table|column)/i.test(message)) return 'unsupported_format';
  return message === 'notification_store_limit' ? 'store_limit' : 'read_failed';
}
