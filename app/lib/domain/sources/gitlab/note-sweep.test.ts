/*
 * Plays random histories of a merge request against the note cursor and compares what was relayed
 * with what should have been. history keeps a list of notes, newest first, and serves it in small
 * pages while write and erase shift it between reads. Its read function goes through the order
 * that the cursor needs: examinePage, then withRelayed after each relayed note, then turnPage. The
 * remaining tests fix the boundary at the start time and the refusal of malformed pages.
 */
import { expect, test } from 'vitest';
import { examinePage, newCursor, resumed, turnPage, withRelayed } from './note-sweep.js';

const start = Date.UTC(2026, 0, 5);

/** The same for the same seed, so that a failure can be looked at. */
function dice(seed: number) {
  // The remainder is kept as an unsigned 32-bit number, so dividing by 2 ** 32 gives a fraction
  // below 1, and roll(6) gives 0 to 5.
  return (sides: number) => {
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
    return Math.floor((seed / 2 ** 32) * sides);
  };
}

/** A merge request on which people write and delete while its notes are read, never all of them at once. */
function history(seed: number) {
  const roll = dice(seed);
  const pageLength = 2 + roll(4);
  const notes: { id: number; created_at: string; system: boolean; hidden: boolean }[] = [];
  const relayed: string[] = [];
  // Begins three seconds early, so that some notes can fall before the start and must be left out.
  let time = start - 3000;
  let last = 0;
  let cursor = newCursor(start);

  function write(most: number) {
    for (let count = roll(most + 1); count > 0; count--) {
      // Many share a moment.
      if (roll(3)) time += roll(2) ? roll(900) : roll(5000);
      const created_at = new Date(time).toISOString();
      notes.unshift({ id: ++last, created_at, system: roll(5) === 0, hidden: roll(6) === 0 });
    }
  }

  function erase() {
    // At most half a page goes at a time: with 5 notes to a page, 0 to 2. One round while relaying
    // and one between passes thus move unread notes up by no more than the one page that resumed
    // steps back.
    for (let count = roll(Math.floor(pageLength / 2) + 1); count > 0; count--) notes.splice(roll(notes.length), 1);
  }

  /** Whether the pass is over. */
  function read() {
    const to = cursor.page * pageLength;
    // Hidden notes are taken out after the page is cut, so a page may be short or empty although
    // others follow. That is why the third argument below is worked out from the full list.
    const shown = notes.slice(to - pageLength, to).filter(({ hidden }) => !hidden);
    const page = examinePage(cursor, shown, to < notes.length);
    // Relaying takes its time.
    if (page.fresh.size > 0) erase();
    for (const [id, at] of page.fresh) {
      // The connection breaks: this page comes again.
      if (roll(12) === 0) return true;
      relayed.push(id);
      // Recorded note by note: if the connection breaks halfway, the next pass finds only the rest
      // of the page fresh.
      cursor = withRelayed(cursor, id, at);
    }
    cursor = turnPage(cursor, page);
    return page.last;
  }

  for (let pass = 0; pass < 30; pass++) {
    write(pass % 7 === 0 ? 25 : 4);
    erase();
    cursor = resumed(cursor);
    // Eight pages at most, so a sweep may be left unfinished and go on in the next pass. Notes
    // written between two pages push older ones back.
    for (let pages = 0; pages < 8 && !read(); pages++) write(2);
  }
  // Writing has stopped, so these passes let the sweeps catch up, though reading may still erase
  // notes and break off.
  for (let pass = 0; pass < 30; pass++) {
    cursor = resumed(cursor);
    while (!read());
  }
  const due = notes.filter((note) => !note.system && !note.hidden && Date.parse(note.created_at) >= start);
  // Deleted notes are dropped from both sides, but repeated ids stay: a note relayed twice makes
  // the lists differ.
  const left = relayed.filter((id) => notes.some((note) => String(note.id) === id));
  return { relayed: left, due: due.map(({ id }) => String(id)), cursor };
}

test('each note is relayed exactly once, whatever is written or deleted between two reads', () => {
  let total = 0;
  for (let seed = 1; seed <= 400; seed++) {
    const { relayed, due, cursor } = history(seed);
    const inOrder = (ids: string[]) => ids.sort((a, b) => Number(a) - Number(b));
    expect(inOrder(relayed), `seed ${seed}`).toEqual(inOrder(due));
    // The remembered ids must be trimmed as the cursor advances, not pile up with the notes.
    expect(Object.keys(cursor.seen).length).toBeLessThan(due.length);
    total += due.length;
  }
  // Guards against histories so empty that the comparison proves nothing.
  expect(total).toBeGreaterThan(10_000);
});

test('what was written before the start is left out, and a quiet merge request changes nothing', () => {
  const note = (id: number, at: number, system = false) => ({ id, created_at: new Date(at).toISOString(), system });
  const notes = [note(4, start + 9000, true), note(3, start + 5000), note(2, start), note(1, start - 1)];
  const page = examinePage(newCursor(start), notes, false);
  expect([...page.fresh.keys()]).toEqual(['3', '2']);
  const cursor = turnPage(newCursor(start), page);
  // The system note isn't relayed, yet its time counts as the newest: start + 9000 less the
  // overlap of 1000.
  expect(cursor.since).toBe(start + 8000);
  expect(turnPage(cursor, examinePage(cursor, notes, false))).toEqual(cursor);
});

test.each([[null], [{}], [[null]], [[{ id: 1, created_at: 'yesterday' }]]])('%j is no page of notes', (notes) => {
  expect(() => examinePage(newCursor(start), notes, false)).toThrow('gitlab_invalid_response');
});
