import { expect, test } from 'vitest';
import { layoutConnectionMap } from './map-layout.js';

const nodes = (count: number) => Array.from({ length: count }, (_, index) => ({ id: String(index), ready: true }));
const layout = (count: number, width: number) => layoutConnectionMap(nodes(count), width);

test.each([
  [1, 800, { scale: 1, height: 104, agent: { x: 0, y: 21, width: 200, height: 62 } }],
  [3, 500, { scale: 1, height: 222, agent: { x: 0, y: 80, width: 200, height: 62 } }],
  [4, 868, { scale: 1, height: 222, agent: { x: 346, y: 80, width: 176, height: 62 } }],
  [4, 500, { scale: 1, height: 368, agent: { x: 32, y: 0, width: 468, height: 62 } }],
  [0, 100, { width: 240, height: 62 }],
])('%i sources in %i pixels', (count, width, expected) => {
  expect(layout(count, width)).toMatchObject(expected);
});

test('many sources make every card smaller', () => {
  expect([8, 9, 11, 12].map((count) => layout(count, 900).scale)).toEqual([1, 0.9, 0.9, 0.8]);
});

test('three stand on the right, three on the left, the others in turn', () => {
  expect(
    layout(9, 900)
      .nodes.map(({ side }) => side[0])
      .join(''),
  ).toBe('rrrlllrlr');
});

test('a single source has a straight line; a level curve is bent', () => {
  expect(layout(1, 300).edges[0]!.path).toBe('M 166 84 L 166 62');
  expect(layout(1, 800).edges[0]!.path).toBe('M 584 52 L 200 52');
  expect(layout(3, 800).edges[1]!.path).toBe('M 584 111 C 392 129 392 93 200 111');
  expect(layout(4, 500).edges[0]!.path).toBe('M 32 115 C 8 115 8 31 32 31');
});
