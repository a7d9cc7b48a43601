import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import * as standIns from '../../app/stand-ins/index.js';

const sources = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('\n');
const services = sources('app/lib');
const root = readFileSync('app/application.ts', 'utf8') + sources('app/composition');

test.each(Object.keys(standIns))('%s still has to stand in', (name) => {
  expect(new RegExp(`export (async )?(function|const) ${name}\\b`).test(services), 'its service is there').toBe(false);
  expect(root.includes(`standIn.${name}`), 'somebody asks for it').toBe(true);
});
