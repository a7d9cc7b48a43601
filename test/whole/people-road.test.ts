import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { startOpenClaw } from '../support/agents/agents.js';
import { agentsIn } from '../support/agents/application.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { openApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

const pull = 'https://github.com/ann/garden/pull/7';

test.runIf(process.platform === 'linux')(
  'somebody is reminded of a comment, and people who review a website read the answer of the agent',
  async () => {
    const desktop = await startScriptedDesktop();
    onTestFinished(desktop.stop);
    await desktop.run('setTray', true);
    const { address: service, control } = await localService();
    control.connect({ platform: 'github' });
    const openclaw = await startOpenClaw({ service });
    const platform = `${service}/platforms/open.feishu.cn`;
    const environment = { ...desktop.environment, ...agentsIn(openclaw.home), REMINDER_PLATFORM: platform };
    const application = await openApplication({ environment, service, folder: temporaryFolder() });
    const { logIn, press, shows, openedAddress, window, text } = application;
    const type = (selector: string, value: string) =>
      window.run(
        `const field = document.querySelector(arguments[0]);
        field.value = arguments[1];
        field.dispatchEvent(new Event('input'));`,
        selector,
        value,
      );

    await logIn();
    await press('Agents');
    await press('OpenClaw');
    for (const step of ['Add connection', 'Next', 'Add connection', 'Back to list']) await press(step);
    const chat = await openclaw.open({ name: 'garden' });
    await openclaw.say(chat, `Look after ${pull}`);
    await press('Home');
    await press('Start receiving');
    await shows('Receiving events');

    const submit = (url: string, fields: string[][]) =>
      fetch(url, { method: 'POST', body: new URLSearchParams(fields) });
    const { url: app } = await submit(`${platform}/app`, [['name', 'Reminders']]);
    const console = async () => (await fetch(app)).text();
    const [, appId = '', secret = ''] = /App ID<\/dt><dd>(.+?)<.*App Secret<\/dt><dd>(.+?)</.exec(await console())!;
    await press('Notifications');
    await press('Enable message notifications');
    await type('.credentials label:first-child input', appId);
    await type('.credentials [type=password]', secret);
    await type('.lookup input', 'ana@example.com');
    await press('Search');
    await press('Open the sending app in Feishu Open Platform');
    expect(await openedAddress()).toContain(`/app/${appId}`);
    await submit(app, [
      ['scope', 'contact:user.id:readonly'],
      ['scope', 'im:message:send_as_bot'],
    ]);
    await press('Search');
    await press('Feishu member');
    await press('All New Events');
    await press('Save Configuration');
    await shows('Sent from this computer.');
    control.comment({ url: pull, text: 'Please water the roses.', author: 'bob' });
    await expect
      .poll(console, { timeout: 60_000, interval: 500 })
      .toMatch(/GitHub · Comments.*\nNew PR comment\nann\/garden #7\nOperator: bob\n.*\nPlease water the roses\./);

    await press('Relationships');
    await press('Start Collab');
    await type('[role=dialog] textarea', 'garden.example');
    await press('Create invitation');
    await shows('Collab created');
    const invitation = (await window.run("return document.querySelector('[role=dialog] .input').value")) as string;
    await press('Close');
    control.remark({ invitation, text: 'The tulips hide the price.', author: 'Eve' });
    await press('Collab');
    await press('https://garden.example/');
    await shows('The tulips hide the price.');
    await expect.poll(text, { timeout: 60_000, interval: 500 }).toContain('Completed');
  },
  240_000,
);
