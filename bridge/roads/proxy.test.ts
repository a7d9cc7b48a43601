import { expect, test } from 'vitest';
import { localService } from '../../test/support/account.js';
import { servedAccount } from '../../test/support/bridge/delivering-account.js';
import { hurriedBridge } from '../../test/support/bridge/hurried-bridge.js';
import { companyNetwork } from '../../test/support/company-network.js';

async function behindProxy({ protocol, password }: { protocol?: 'http' | 'https'; password?: string }) {
  const service = await localService();
  const network = await companyNetwork(service.address, protocol);
  const account = await servedAccount(service, { url: network.url });
  const { lines, problems } = account.launch(await hurriedBridge(), network.environment(password));
  return { account, service, lines, problems, tunnels: network.tunnels };
}

test.each(['http', 'https'] as const)('comments and their hints come through a proxy at %s:', async (protocol) => {
  const { account, service, lines, tunnels } = await behindProxy({ protocol });
  await expect.poll(() => lines).toContainEqual(expect.objectContaining({ module: 'push', status: 'connected' }));
  const { url } = await account.bindAt(7);
  const { id } = service.control.comment({ url, text: 'Shorter, please' });
  await expect.poll(() => account.history()[id]).toMatchObject({ action: 'ack' });
  expect(new Set(tunnels)).toEqual(new Set(['service.example:443']));
});

test('a proxy that refuses is named as the fault, and its password never', async () => {
  const { lines, problems, tunnels } = await behindProxy({ password: 'wrong-one' });
  const fault = { module: 'service', error: 'service_proxy_failed' };
  await expect.poll(() => lines).toContainEqual(expect.objectContaining(fault));
  expect(JSON.stringify([lines, problems])).not.toContain('wrong-one');
  expect(tunnels).toEqual([]);
});
