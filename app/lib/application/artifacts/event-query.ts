/*
 * Turns the endpoint text of a GET into a query and answers it with one event or with one page of
 * a list. The signal file travels along only when the id asked for is that of a saved signal or
 * `include_saved=1` is set; without it a list holds stored events alone. A list asks both
 * repositories with the same page settings, merges their rows newest first, cuts them to the limit
 * and writes a cursor from the last row shown. That cursor is bound by a hash to the device, limit
 * and filters it was made with, so a following request has to repeat them.
 */
import type { EventDetail, EventList, EventRow } from '../../contracts/artifacts/event-views.js';
import { Failure } from '../../contracts/failure.js';
import { publicEvent, publicSignalEvent, savedSignalID } from '../../domain/events/event-records.js';
import { domainEventPresentation } from '../../domain/events/generated-copy.js';
import { compareIds } from '../../domain/events/id-order.js';
import { hash } from '../../domain/facts.js';
import { formerBindingIDs } from '../../repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../../repositories/events/events-sqlite.js';
import { readSignalEvent } from '../../repositories/reception/signal-inbox.js';
import { readSignalEvents } from '../../repositories/reception/signal-pages.js';

/**
 * Their order goes into the hash that binds a cursor. Adding, removing or moving a name makes the
 * cursors already handed out expire.
 */
const filters = ['q', 'platform', 'target', 'status', 'from', 'to'] as const;
const listKeys = ['limit', ...filters, 'cursor'] as const;

/** With `event_id` it asks for one event, otherwise for a page of them. */
type EventQuery = { [Key in (typeof listKeys)[number] | 'event_id']?: string };

/** Answers a GET on the event history from what this computer keeps. */
export async function queryEventsEndpoint(
  statePath: string,
  device: string,
  endpoint: string,
  signalFile: string,
): Promise<EventList | EventDetail> {
  const query = parseEventQuery(endpoint);
  // An id of a saved signal brings the file in by itself, because such a signal may not have
  // become an event yet. A list needs the explicit parameter.
  const saved =
    savedSignalID(query.event_id ?? '') !== null || parsed(endpoint).searchParams.get('include_saved') === '1';
  return queryEvents(statePath, device, query, saved ? signalFile : undefined);
}

/** The path and parameters of an endpoint, without the service in front. */
const parsed = (endpoint: string) => new URL(endpoint, 'http://localhost');

const listPath = '/api/v1/events';

/**
 * Parameters outside `listKeys` are dropped, and of a repeated one the first value counts.
 * `/api/v1/events/ab%2Fc` asks for the event `ab/c`; the id is decoded only after the path has
 * been cut, so an escaped slash stays part of it.
 */
function parseEventQuery(endpoint: string): EventQuery {
  const { pathname, searchParams } = parsed(endpoint);
  if (pathname.startsWith(`${listPath}/`)) return { event_id: decoded(pathname.slice(listPath.length + 1)) };
  if (pathname !== listPath) throw new Failure('invalid_status_query');
  return Object.fromEntries(
    listKeys.filter((key) => searchParams.has(key)).map((key) => [key, searchParams.get(key)!]),
  );
}

function decoded(text: string): string {
  // `new URL` lets a broken escape such as `%E0%A4` through, and `decodeURIComponent` then throws
  // a URIError. Callers get the same failure as for any other malformed endpoint.
  try {
    return decodeURIComponent(text);
  } catch (error) {
    throw new Failure('invalid_status_query', { cause: error });
  }
}

/** Stored events and, with a file, the saved signals that have not become one. */
export async function queryEvents(
  statePath: string,
  device: string,
  query: EventQuery = {},
  signalFile?: string,
): Promise<EventList | EventDetail> {
  // Compared with undefined, not tested for truth: an empty id still asks for one event and must
  // not turn into a list.
  return query.event_id === undefined
    ? listEvents(statePath, device, query, signalFile)
    : readEvent(statePath, device, query.event_id, signalFile);
}

function readEvent(statePath: string, device: string, id: string, signalFile = ''): EventDetail {
  const signal = savedSignalID(id);
  // A signal that has become an event is answered from that event. Null can only come from the
  // alias lookup, so `signal` is set wherever `stored` is null.
  const stored = signal === null ? id : eventsRepository.resolveSignalAlias(statePath, device, signal);
  if (stored === null) {
    const saved = readSignalEvent(signalFile, signal!);
    if (!saved) throw new Failure('event_not_found');
    return detailOf(publicSignalEvent(saved, lostLinksOf(statePath, device)));
  }
  const { event, related } = eventsRepository.detail(statePath, device, stored);
  // `saved_signal: false` appears only when the caller asked by signal id. It tells that the id
  // now leads to a stored event.
  return detailOf({
    ...publicEvent(event),
    ...(signal !== null && { saved_signal: false }),
    batch_items: related.flatMap((other) => domainEventPresentation(other).event_items ?? []),
  });
}

const lostLinksOf = (statePath: string, device: string) => [...formerBindingIDs(statePath, device).values()];

const detailOf = (event: EventRow): EventDetail => ({ event, targets: event.targets, text: event.text });

const day = 86_400_000;

async function listEvents(
  statePath: string,
  device: string,
  query: EventQuery,
  signalFile?: string,
): Promise<EventList> {
  // `||` makes an empty `limit=` count as 20, too. Absent dates stay null, which `Number.isNaN`
  // lets pass, while an unreadable date gives NaN and is refused.
  const limit = Number(query.limit || 20);
  const fromMs = query.from ? Date.parse(query.from) : null;
  const untilMs = query.to ? Date.parse(query.to) + day : null;
  if (!Number.isInteger(limit) || limit < 1 || limit > 50 || Number.isNaN(fromMs) || Number.isNaN(untilMs)) {
    throw new Failure('invalid_status_query');
  }
  // Null keeps the place of an absent filter. Otherwise `q=a` and `platform=a` would give the same
  // list and thereby the same binding.
  const scope = [device, limit, ...filters.map((name) => query[name] ?? null)];
  const binding = hash(signalFile === undefined ? scope : [...scope, 'saved-events']);
  const cursor = query.cursor ? readCursor(query.cursor, binding) : null;
  const { q, platform, target, status } = query;
  const lostLinks = signalFile === undefined ? [] : lostLinksOf(statePath, device);
  const page = { limit, cursor, q, platform, target, status, fromMs, untilMs, lostLinks };

  const events = await eventsRepository.page(statePath, device, page);
  const signals = await readSignalEvents(signalFile ?? '', page, (read) =>
    eventsRepository.withAliases(statePath, device, read),
  );
  // From here on signals and events have the same row shape and can be sorted together.
  const saved = signals.rows.map((signal) => publicSignalEvent(signal, lostLinks));
  const found: EventRow[] = [...events.rows.map(publicEvent), ...saved];
  // Equal times are ordered by id, so that time and id together name one exact place for the
  // cursor.
  found.sort((a, b) => timeOf(b) - timeOf(a) || compareIds(a.id, b.id));
  const items = found.slice(0, limit);
  const last = items.at(-1);
  // With a limit of 20, 15 events and 12 signals make 27 rows: 20 are shown and there is more,
  // even if neither source has further rows. The cursor comes from the 20th row, not from the last
  // one read, so the other seven are not passed over.
  const more = events.more || signals.more || found.length > limit;
  return {
    items,
    total: events.total + signals.total,
    local: true,
    next: more && last ? writeCursor({ binding, time: timeOf(last), id: last.id }) : null,
  };
}

/**
 * A missing or zero creation time falls back to the time of receipt, then to 0, which sorts last.
 * Sorting and cursor both have to use this value, or a page would go on from the wrong place.
 */
const timeOf = (event: EventRow): number => event.created_at || ('received_at' in event && event.received_at) || 0;

interface Cursor {
  /** What it was made for: it fits no other list. */
  binding: string;
  time: number;
  id: string;
}

/**
 * base64url needs no escaping in a query string.
 */
const writeCursor = (cursor: Cursor) => Buffer.from(JSON.stringify(cursor)).toString('base64url');

function readCursor(text: string, binding: string): Cursor {
  try {
    // The text may be valid JSON and still be `null` or lack fields, hence the partial type and
    // the optional access. A cursor for other filters fails just like an unreadable one.
    const cursor = JSON.parse(Buffer.from(text, 'base64url').toString()) as Partial<Cursor> | null;
    if (cursor?.binding === binding && Number.isFinite(cursor.time) && typeof cursor.id === 'string') {
      return cursor as Cursor;
    }
  } catch {
    // It was cut off or made up.
  }
  throw new Failure('status_cursor_expired');
}
