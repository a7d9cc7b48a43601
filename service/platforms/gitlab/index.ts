import { createHash, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Comment } from '../../feedback.js';
import { json, type Answer } from '../../http.js';
import type { Store } from '../../store.js';

/** Ids are decimal digits, most of them too many for a number. */
export interface GitlabData {
  /** Paths by id. */
  projects: Record<string, string>;
  /** By project and number, oldest first. */
  notes: Record<string, GitlabNote[]>;
  lastNote: string;
}

interface GitlabNote {
  id: string;
  discussion: string;
  created_at: string;
  author: string;
  body: string;
  position: { new_path: string; new_line: number } | null;
  internal?: boolean;
}

interface Found {
  value?: unknown;
  /** The number of the next page, '' after the last one. */
  next?: string;
  /** Where the project is now. */
  moved?: string;
}

const idOf = (name: string) =>
  String(2n ** 53n + BigInt(`0x${createHash('sha256').update(name).digest('hex').slice(0, 12)}`));

/**
 * A GitLab of the user's own, below /gitlab on this service's address. Every address of a merge request has one there,
 * and the token "glpat-NAME" belongs to NAME.
 */
export function createGitlab({ data, save }: Store) {
  const gitlab: GitlabData = (data.gitlab ??= { projects: {}, notes: {}, lastNote: idOf('notes') });

  /** A project keeps its id when it moves. */
  const idAt = (repo: string) => Object.keys(gitlab.projects).find((id) => gitlab.projects[id] === repo) ?? idOf(repo);

  /** The notes' key of the merge request at an address; nothing for other addresses. */
  function keyOf(address: string): string | undefined {
    const { hostname, port, pathname } = new URL(address);
    const [, path, number] = /^\/gitlab\/(.+)\/-\/merge_requests\/(\d+)/.exec(pathname) ?? [];
    const here = (hostname === '127.0.0.1' || hostname === 'localhost') && port === String(data.port);
    return here && path ? `${idAt(path)}/${number}` : undefined;
  }

  function find(path: string, query: URLSearchParams, base: string, person: string): Found | undefined {
    if (path === '/user') return { value: { id: idOf(person), username: person } };
    if (path === '/version') return { value: { version: '17.5.1' } };
    const [, name = '', number, rest = ''] =
      /^\/projects\/([^/]+)(?:\/merge_requests\/(\d+)(\/.+)?)?$/.exec(path) ?? [];
    const repo = gitlab.projects[name] ?? (name.includes('%2F') ? decodeURIComponent(name) : undefined);
    if (!repo) return undefined;
    const id = idAt(repo);
    if ((gitlab.projects[id] ??= repo) !== repo) return { moved: `${base}/api/v4/projects/${id}` };
    if (!number) return { value: { id, web_url: `${base}/${repo}` } };
    if (!rest) {
      return { value: { project_id: id, iid: number, web_url: `${base}/${repo}/-/merge_requests/${number}` } };
    }

    const notes = (gitlab.notes[`${id}/${number}`] ?? []).map((note) => ({ ...note, system: false }));
    const discussions = [...new Set(notes.map(({ discussion }) => discussion))].map((one) => ({
      id: one,
      notes: notes.filter(({ discussion }) => discussion === one),
    }));
    const [, list, one] = /^\/(notes|discussions)(?:\/(\w+))?$/.exec(rest) ?? [];
    if (!list) return undefined;
    const all = list === 'notes' ? notes.reverse() : discussions;
    const shown = all.filter((entry) => !('notes' in entry ? entry.notes[0]! : entry).internal);
    if (one) return { value: shown.find((entry) => entry.id === one) };
    const [length, page] = [Number(query.get('per_page') ?? 20), Number(query.get('page') ?? 1)];
    // First it cuts the page, and then it looks who may see what.
    const cut = all.slice((page - 1) * length, page * length);
    const next = page * length < all.length ? String(page + 1) : '';
    return { value: cut.filter((entry) => shown.includes(entry)), next };
  }

  return {
    // It is no site of the internet: its users know it by this service's address.
    sites: {},

    async answer(request: IncomingMessage, url: URL): Promise<Answer> {
      const [, person] = /^glpat-(\w+)$/.exec(String(request.headers['private-token'])) ?? [];
      if (!person) return json(401, { message: '401 Unauthorized' });
      const path = url.pathname.replace(/^\/gitlab\/api\/v4/, '');
      const known = Object.keys(gitlab.projects).length;
      const found = find(path, url.searchParams, `${url.origin}/gitlab`, person);
      if (Object.keys(gitlab.projects).length > known) await save();
      if (found?.moved) return { status: 301, headers: { location: found.moved }, body: '' };
      if (!found?.value) return json(404, { message: '404 Not found' });
      const { status, headers } = json(200, null);
      const body = JSON.stringify(found.value).replace(/"(id|iid|project_id)":"(\d+)"/g, '"$1":$2');
      return { status, headers: { ...headers, 'x-next-page': found.next ?? '' }, body };
    },

    /** The project gets another path. */
    move({ from, to }: { from: string; to: string }) {
      gitlab.projects[idAt(from)] = to;
    },

    write({ url, text, author = 'Ana', parent_id, path, line, internal }: Comment) {
      const key = keyOf(url);
      if (!key) return undefined;
      gitlab.lastNote = String(BigInt(gitlab.lastNote) + 1n);
      const discussion = parent_id || `d${randomBytes(20).toString('hex')}`;
      (gitlab.notes[key] ??= []).push({
        ...{ id: gitlab.lastNote, discussion },
        ...{ created_at: new Date().toISOString(), author, body: text },
        position: path ? { new_path: path, new_line: line ?? 1 } : null,
        internal,
      });
      return { id: discussion, native_id: gitlab.lastNote };
    },
  };
}

export type Gitlab = ReturnType<typeof createGitlab>;
