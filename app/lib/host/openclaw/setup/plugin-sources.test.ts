import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { isOpenClawPluginLinked, openClawPluginDirectory, repairableLoadPaths } from './plugin-sources.js';

function profiles() {
  const parent = realpathSync(temporaryFolder());
  const at = (path: string) => join(parent, path);
  const plugin = (path: string) => {
    mkdirSync(at(path), { recursive: true });
    writeFileSync(join(at(path), 'openclaw.plugin.json'), '{"id":"tavirn-origin"}');
    const metadata = { name: '@tavirn/openclaw-origin', tavirn: { pluginId: 'tavirn-origin' } };
    writeFileSync(join(at(path), 'package.json'), JSON.stringify(metadata));
    writeFileSync(join(at(path), 'index.mjs'), '');
    return at(path);
  };
  const own = plugin('Tavirn-openclaw/integrations/tavirn-origin');
  mkdirSync(at('Tavirn'));
  return {
    at,
    plugin,
    own,
    linked: (...paths: unknown[]) => isOpenClawPluginLinked(paths, own, parent),
    repaired: (...paths: unknown[]) => repairableLoadPaths(paths, own, at('Tavirn/agent.sock'), parent),
  };
}

test('finds the own folder under each of its names, and any other copy', async () => {
  const { at, plugin, own, linked } = profiles();
  symlinkSync(own, at('link'));
  const inside = 'Tavirn-openclaw/integrations/tavirn-origin';
  expect(await linked(own)).toBe(true);
  expect(await linked(7, 'relative', at('nowhere'), at('link'))).toBe(true);
  expect(await linked(`~/${inside}/index.mjs`)).toBe(true);
  expect(await linked(`~/${inside}/package.json`)).toBe(false);
  await expect(linked(own, plugin('other'))).rejects.toThrow('openclaw_plugin_other_source');
});

test('retires the copies that test profiles left behind, and no others', async () => {
  const { at, plugin, own, repaired } = profiles();
  const left = plugin('Tavirn-qa-Demo-openclaw/integrations/tavirn-origin');
  expect(await repaired(own, '/elsewhere')).toBeUndefined();
  expect(await repaired('/elsewhere', left, own)).toEqual(['/elsewhere', own]);

  symlinkSync(at('.'), at('elsewhere'));
  expect(await repaired(own, left.replace(at('.'), at('elsewhere')))).toEqual([own]);

  symlinkSync(dirname(dirname(left)), at('Tavirn-qa-link'));
  const ambiguous = [
    [left],
    [own, plugin('other')],
    [own, plugin('Tavirn-qa-/integrations/tavirn-origin')],
    [own, at('Tavirn-qa-link/integrations/tavirn-origin')],
  ];
  for (const paths of ambiguous) await expect(repaired(...paths)).rejects.toThrow('openclaw_plugin_source_ambiguous');

  mkdirSync(at('Tavirn-qa-Demo'));
  const server = createServer().listen(at('Tavirn-qa-Demo/agent.sock'));
  onTestFinished(() => void server.close());
  await new Promise((listening) => server.once('listening', listening));
  await expect(repaired(own, left)).rejects.toThrow('openclaw_qa_profile_active');
});

test('an older installation stays inside the data folder', () => {
  const { at } = profiles();
  const inside = at('Tavirn/integrations/tavirn-origin');
  const beside = at('Tavirn-openclaw/integrations/tavirn-origin');
  const place = () => openClawPluginDirectory(at('Tavirn'), at('Tavirn-openclaw'));
  expect(place()).toBe(beside);
  mkdirSync(`${inside}.previous`, { recursive: true });
  expect(place()).toBe(inside);
});
