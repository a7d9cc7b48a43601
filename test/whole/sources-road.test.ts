import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { openApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

test.runIf(process.platform === 'linux')(
  'what people connect in the window sends what they chose there',
  async () => {
    const desktop = await startScriptedDesktop();
    onTestFinished(desktop.stop);
    await desktop.run('setTray', true);
    const { address: service, control } = await localService();
    const { environment } = desktop;
    const application = await openApplication({ environment, service, folder: temporaryFolder() });
    const { logIn, press, shows, openedAddress } = application;
    const sayYes = async () => void (await (await fetch(await openedAddress())).text());

    await logIn();
    await press('Integrations');
    await press('Linear');
    await press('Connect');
    await sayYes();
    await press('Check status');
    await press('Garden · GRD');
    await shows('Receiving ready');
    const comment = (text: string) => control.comment({ url: 'https://linear.app/acme/issue/GRD-7', text });
    comment('Which bulbs?');
    await press('Comment feedback');
    await expect.poll(() => comment('And when?')).toHaveProperty('unheard');

    await press('Back to integrations');
    await press('Next Page');
    await press('Website updates');
    await application.window.run(`
      const field = document.querySelector('input[type=url]');
      field.value = 'https://example.com/feed/';
      field.dispatchEvent(new Event('input'));`);
    await press('Add');
    await shows('Receiving ready');
    control.comment({ url: 'https://example.com/feed/', text: 'Tulips are out' });

    await press('Back to integrations');
    await press('Feishu');
    await press('Scan the QR code to get started');
    await press('Open the authorization page in your browser');
    await sayYes();
    await shows('The application has been verified and is ready for use.');

    await press('Event history');
    await shows('Tulips are out');
    await shows('Linear');
    expect(await application.text()).not.toContain('And when?');
  },
  240_000,
);
