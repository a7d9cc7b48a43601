/*
 * Serves a simple page for any address on the listed hosts, where the current visitor can leave a
 * comment. A posted text goes to the feedback, and the page then says whether Tavirn hears of it.
 * One address on GitHub is different: it shows the app's access to the visitor's account and can
 * revoke it.
 */
import { artifactAt } from '../artifact-addresses.js';
import type { Feedback } from '../feedback.js';
import { check, readBody, type Answer } from '../http.js';
import { escaped, page } from '../page.js';
import type { Account, Store } from '../store.js';
import { identityOf } from '../connections/github-accounts.js';
import type { Platform, Site, Visit } from './index.js';

const style = `
    textarea { box-sizing: border-box; width: 100%; margin-bottom: .8rem; padding: .7rem; border: 1px solid var(--soft);
      border-radius: .6rem; background: none; color: inherit; font: inherit; }`;

const remark = (unheard = '') =>
  unheard ? `Ana has commented on it, but Tavirn doesn’t hear of it: ${escaped(unheard)}.` : 'Ana has commented on it.';

/** The pages of GitHub, GitLab, Gitee and Notion that people open in the browser. */
export function createWebPages({ data }: Store, feedback: Feedback): Platform {
  // Looked up on every request, because the visitor is a value in the store. It has to be the id
  // of an existing account.
  const visitor = () => data.accounts.find(({ user }) => user.id === data.visitor)!;

  /** What a form on such a page says; nothing if somebody only looks. */
  async function formOf({ request, root }: Visit): Promise<URLSearchParams | undefined> {
    if (request.method !== 'POST') return undefined;
    // Another page in the browser could send the same form.
    check(request.headers.origin === new URL(root).origin, 'forbidden', 403);
    return new URLSearchParams(await readBody(request));
  }

  // Revoking marks the account first and then goes on to the same check, so the answer already
  // shows that no app has access.
  function authorizedApps({ github }: Account, revokes: boolean): Answer {
    if (github && revokes) github.revoked = true;
    if (!github || github.revoked) {
      return page(200, 'Authorized GitHub Apps', '<p>No app has access to your account.</p>');
    }
    return page(
      200,
      'Authorized GitHub Apps',
      `<p><b>Tavirn</b> may read what <b>@${escaped(identityOf(github.user)!.login)}</b> may read.</p>
      <form method="post"><button name="revoke" value="yes">Revoke</button></form>`,
    );
  }

  const site: Site = async (visit) => {
    const { url } = visit;
    // Read before the paths part, so the check of the origin covers revoking as well as
    // commenting.
    const form = await formOf(visit);
    if (url.host === 'github.com' && url.pathname === '/settings/apps/authorizations') {
      return authorizedApps(visitor(), form?.has('revoke') ?? false);
    }
    // The form posts to the page's own address, so the comment lands on the artifact that is
    // shown.
    const { url: address, provider } = artifactAt(url.href);
    // Text of nothing but spaces becomes empty and counts as no comment: the page is merely shown
    // again.
    const text = form?.get('text')?.trim();
    const heard = text ? feedback.comment(visitor(), { url: address, text }) : undefined;
    return page(
      200,
      escaped(address.replace(/^https:\/\/[^/]+\//, '')),
      `<p>${heard ? remark(heard.unheard) : `This is what would be on ${escaped(provider)}.`}</p>
      <form method="post">
        <textarea name="text" rows="4" aria-label="Comment" required></textarea>
        <button>Comment</button>
      </form>`,
      { style },
    );
  };

  const hosts = ['github.com', 'gitlab.com', 'gitee.com', 'notion.so', 'notion.com'];
  return { sites: Object.fromEntries(hosts.map((host) => [host, site])) };
}
