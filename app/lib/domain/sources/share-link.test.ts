import { expect, test } from 'vitest';
import { parseMacShare } from './share-link.js';

const link = (query: string) => `tavirn-share://capture?${query}`;
const id = 'requestId=r-1';

test('a shared page comes in its normal form, a shared text alone', () => {
  const page = encodeURIComponent('HTTPS://Garden.example');
  expect(parseMacShare(link(`url=${page}&title=%20Roses%20&${id}`))).toEqual({
    url: 'https://garden.example/',
    title: 'Roses',
    text: '',
    requestId: 'r-1',
  });
  expect(parseMacShare(link(`text=Water&${id}`))).toMatchObject({ url: '', text: 'Water' });
  // Without a requestId a call draws a random one, so the same link parsed twice gives two ids.
  const ids = [1, 2].map(() => parseMacShare(link('text=Water'))!.requestId);
  expect(new Set(ids).size).toBe(2);
});

// The title and the text are one character over their limits of 500 and 6000. Escaped, 花 takes 9
// characters, so 300 of them make 2700, over the 2048 for a page.
test.each([
  'tavirn://authorization/return',
  'tavirn-share://other?text=a',
  'tavirn-share://me@capture?text=a',
  'tavirn-share://capture:80?text=a',
  'tavirn-share://capture/more?text=a',
  link('text=a#b'),
  link('text=a&text=b'),
  link('text=a&more=b'),
  link('title=Roses'),
  link('text=%20'),
  link('text=a&requestId=r.1'),
  link('text=a&requestId='),
  link(`text=a&title=${'a'.repeat(501)}`),
  link(`text=${'a'.repeat(6001)}`),
  link(`url=https://a.example/${'a'.repeat(2048)}`),
  // Its normal form is longer.
  link(`url=https://a.example/${encodeURIComponent('花'.repeat(300))}`),
  link('text=a&url=ftp://a.example'),
  link('url=https://me@a.example'),
])('%.80s is no share', (address) => {
  expect(parseMacShare(address)).toBeNull();
});
