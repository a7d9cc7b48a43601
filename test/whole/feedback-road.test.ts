import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { leadingTo } from '../support/connected-openclaw.js';
import { startDesktop } from '../support/desktop.js';
import { startOpenClaw } from '../support/openclaw.js';
import { openApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

test.runIf(process.platform === 'linux')(
  'a comment comes back, and the window leads along its way',
  async () => {
    const desktop = await startDesktop();
    onTestFinished(desktop.stop);
    const service = await localService();
    const openclaw = await startOpenClaw({ service: service.address });
    const environment = { ...desktop.environment, ...leadingTo(openclaw) };
    const { window, ask, press, shows, signIn } = await openApplication({
      environment,
      folder: temporaryFolder(),
      service: service.address,
    });
    /** The last element that matches: dialogs stand at the end. */
    const click = (selector: string) =>
      expect
        .poll(
          () =>
            window.run(
              'const found = [...document.querySelectorAll(arguments[0])].at(-1); found?.click(); return Boolean(found)',
              selector,
            ),
          {
            timeout: 30_000,
            message: selector,
          },
        )
        .toBe(true);

    await signIn();
    await press('Agents');
    await click('[data-integration=openclaw]');
    await press('Add connection');
    await press('Next');
    await click('[role=dialog] .primary:enabled');
    await shows('The first successful artifact link verifies the connection');
    await press('Back to list');

    const url = 'https://github.com/ann/garden/pull/7';
    const chat = await openclaw.open({ name: 'garden' });
    await openclaw.say(chat, `Look after ${url}`);
    await ask('start');
    service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });

    await press('Event history');
    await shows('Delivered');
    await click('[data-row]');
    await shows('Please water the roses.');
    await press('View conversation timeline');
    await click('[data-row][aria-current=true]');
    await press('View event');
    await shows('Processing Results');
    await shows('Please water the roses.');
  },
  180_000,
);
