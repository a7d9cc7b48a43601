import { cpSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { inspectPluginUpdate, readPluginPlan } from './plugin-plan.js';

const shipped = join(import.meta.dirname, '../../../../integrations/openclaw');
const connection = { socket: '/s', service: 'https://a.b', space: 'p', installationId: 'i' };

/** A copy of the shipped plugin. */
function copy() {
  const folder = join(temporaryFolder(), 'plugin');
  cpSync(shipped, folder, { recursive: true });
  const edit = (name: string, change: Record<string, unknown>) => {
    const file = join(folder, name);
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...change }));
  };
  writeFileSync(join(folder, 'connection.json'), JSON.stringify({ version: 1, ...connection }));
  return { folder, edit };
}

test.each<Record<string, unknown>>([
  { formatVersion: 3 },
  { id: 'a b' },
  { pluginId: 'other' },
  { version: '0.0.1' },
  { minimumOpenClawVersion: 'new' },
  { affectedScopes: [] },
  { affectedScopes: ['core', 'other'] },
  { changes: ['x'.repeat(301)] },
  { steps: ['backup'] },
  { artifacts: {} },
])('refuses a plan with %j', async (change) => {
  const { folder, edit } = copy();
  expect(await readPluginPlan(folder)).toMatchObject({ version: expect.any(String) });
  edit('update-plan.json', change);
  await expect(readPluginPlan(folder)).rejects.toThrow('openclaw_plugin_plan_invalid');
});

test('tells an update from damage', async () => {
  const { version } = await readPluginPlan(shipped);
  const { folder, edit } = copy();
  const inspect = (more = {}) =>
    inspectPluginUpdate({ source: shipped, destination: folder, connection, activePlatforms: ['github'], ...more });
  expect(await inspect()).toMatchObject({ state: 'current', available: false, installedVersion: version });
  expect(await inspect({ connection: { ...connection, space: 'q' } })).toMatchObject({ state: 'repair_required' });

  edit('package.json', { version: '0.0.1' });
  expect(await inspect()).toMatchObject({ state: 'update_available', available: true, changedFiles: ['package.json'] });
  edit('package.json', { version: '99.0.0' });
  expect(await inspect()).toMatchObject({ state: 'newer_installed', available: false });
  edit('package.json', { version });
  expect(await inspect()).toMatchObject({ state: 'repair_required', needsRepair: true });

  const narrow = copy();
  narrow.edit('update-plan.json', { affectedScopes: ['lark'] });
  expect(await inspect({ source: narrow.folder })).toMatchObject({ state: 'not_applicable' });

  rmSync(join(folder, 'index.mjs'));
  expect(await inspect()).toMatchObject({ state: 'repair_required' });
  rmSync(folder, { recursive: true });
  expect(await inspect()).toMatchObject({ state: 'not_installed' });
  symlinkSync(shipped, folder);
  await expect(inspect()).rejects.toThrow('openclaw_plugin_path_conflict');
});
