import { randomInt } from 'node:crypto';
import {
  documentProvider,
  larkProvider,
  type DocumentProvider,
} from '../../../app/lib/domain/sources/feishu/provider.js';
import { commentEvent } from '../../../app/lib/domain/sources/feishu/app-access.js';
import type { Comment } from '../../feedback.js';
import { check } from '../../http.js';
import type { Store } from '../../store.js';
import type { Apps } from './apps.js';
import type { Events } from './events.js';
import { needScope, Refusal, type OpenRoutes } from './open-api.js';

/** What people wrote about one place in a document. */
interface Discussion {
  id: string;
  replies: { reply_id: string; author: string; text: string }[];
}

/** By brand and token. Every address of the right form is a document; only what people write there is kept. */
export type Documents = Record<string, Discussion[]>;

const kinds: Record<string, string> = {
  docx: 'docx',
  sheets: 'sheet',
  slides: 'slides',
  board: 'whiteboard',
  base: 'bitable',
  wiki: 'docx',
};

/** Longer than a number can hold exactly. */
const newId = () => `7${randomInt(1e9, 1e10 - 1)}${randomInt(1e7, 1e8 - 1)}`;
/** A wiki's page is a document of its own. */
const behindWiki = (token: string) => `doc-${token}`;

function documentAt(address: string) {
  const brand = documentProvider(address);
  if (!brand) return undefined;
  const [, segment = '', token = ''] = /^\/(\w+)\/([\w-]+)\/?$/.exec(new URL(address).pathname) ?? [];
  const kind = kinds[segment];
  check(kind && larkProvider(brand).kinds.includes(kind), 'artifact_url_unsupported');
  return { brand, kind, token: segment === 'wiki' ? behindWiki(token) : token };
}

export function createDocuments({ data }: Store, apps: Apps, events: Events) {
  const documents = (data.documents ??= {});
  const discussionsOf = (brand: DocumentProvider, token: string) => (documents[`${brand}:${token}`] ??= []);

  const routes: OpenRoutes = {
    'GET /wiki/v2/spaces/get_node'({ app, url }) {
      needScope(app, 'wiki:node:read', 'wiki:wiki:readonly');
      const token = url.searchParams.get('token') ?? '';
      return { data: { node: { node_token: token, obj_type: 'docx', obj_token: behindWiki(token) } } };
    },

    'POST /drive/v1/metas/batch_query'({ app, data: { request_docs, with_url } }) {
      needScope(app, 'drive:drive.metadata:readonly');
      const { host } = larkProvider(app.brand);
      const metas = (request_docs as { doc_type: string; doc_token: string }[]).map((asked) => {
        const segment = Object.keys(kinds).find((name) => kinds[name] === asked.doc_type);
        if (!segment) throw new Refusal(970002);
        const url = `https://${app.tenant}.${host}/${segment}/${asked.doc_token}`;
        return { ...asked, title: 'A document', ...(with_url && { url }) };
      });
      return { data: { metas } };
    },

    'GET /drive/v1/files/:file/comments/:comment/replies'({ app, ids, url }) {
      needScope(app, 'docs:document.comment:read');
      const discussion = discussionsOf(app.brand, ids.file!).find(({ id }) => id === ids.comment);
      if (!discussion) throw new Refusal(1069307);
      const from = Number(url.searchParams.get('page_token') ?? 0);
      const to = from + Number(url.searchParams.get('page_size') ?? 50);
      const items = discussion.replies.slice(from, to);
      const has_more = to < discussion.replies.length;
      return { data: { items, has_more, ...(has_more && { page_token: String(to) }) } };
    },

    'GET /board/v1/whiteboards/:board/nodes'({ app }) {
      needScope(app, 'board:whiteboard:node:read');
      return { data: {} };
    },
  };

  return {
    routes,

    /** People ask the apps of their company by name. What an agent writes is for people. */
    write({ url, text, author = 'Ana', parent_id }: Comment, byAgent: boolean) {
      const place = documentAt(url);
      if (!place) return undefined;
      const { brand, kind, token } = place;
      const discussions = discussionsOf(brand, token);
      const reply_id = newId();
      let discussion = discussions.find(({ id }) => id === parent_id);
      check(discussion || !parent_id, 'comment_not_found', 404);
      const notice_type = discussion ? 'add_reply' : 'add_comment';
      if (!discussion) discussions.push((discussion = { id: newId(), replies: [] }));
      discussion.replies.push({ reply_id, author, text });

      const told = byAgent
        ? []
        : Object.values(apps.apps).filter((app) => app.brand === brand && app.events.includes(commentEvent));
      for (const app of told) {
        const people = { from_user_id: { open_id: 'ou_ana' }, to_user_id: { open_id: app.bot } };
        events.send(app, commentEvent, {
          comment_id: discussion.id,
          reply_id,
          is_mentioned: true,
          notice_meta: { file_type: kind, file_token: token, notice_type, ...people },
        });
      }
      const unheard = !byAgent && told.length === 0 && { unheard: 'no app there wants to know of comments' };
      return { id: discussion.id, native_id: reply_id, ...unheard };
    },
  };
}
