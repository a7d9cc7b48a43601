import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { installClaude, startOpenClaw } from '../support/agents/agents.js';
import { agentsIn } from '../support/agents/application.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { openApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

const pull = (number: number) => `https://github.com/ann/garden/pull/${number}`;

test.runIf(process.platform === 'linux')(
  'comments reach the conversations that made what they are about, and the window tells how',
  async () => {
    const desktop = await startScriptedDesktop();
    onTestFinished(desktop.stop);
    await desktop.run('setTray', true);
    const { address: service, control } = await localService();
    control.connect({ platform: 'github' });
    const openclaw = await startOpenClaw({ service });
    const claude = await installClaude({ service, home: openclaw.home });
    const environment = { ...desktop.environment, ...agentsIn(openclaw.home) };
    const { logIn, press, shows } = await openApplication({ environment, service, folder: temporaryFolder() });

    await logIn();
    for (const agent of ['OpenClaw', 'Claude Code']) {
      await press('Agents');
      await press(agent);
      for (const step of ['Add connection', 'Next', 'Add connection', 'Back to list']) await press(step);
    }
    const chat = await openclaw.open({ name: 'garden' });
    const terminal = await claude.open();
    await openclaw.say(chat, `Look after ${pull(7)}`);
    await terminal.say(`Look after ${pull(8)}`);
    await press('Home');
    await press('Start receiving');
    await shows('Receiving events');
    control.comment({ url: pull(7), text: 'Please water the roses.', author: 'bob' });
    control.comment({ url: pull(8), text: 'Too many tulips?', author: 'eve' });

    await shows('New PR comment\nann/garden #8');
    // The agents' answers count too.
    await shows('4 / 1,000');
    await press('Event history');
    await shows('ann/garden #7 · bob\nDelivered\nmain');
    await shows('ann/garden #8 · eve\nDelivered\nClaude Code');
    const made = [...(await openclaw.transcript(chat)), ...claude.transcript(terminal.id)];
    expect(made.map(({ message }) => /roses|tulips|Look after/.exec(message)?.[0])).toEqual([
      ...['Look after', 'roses', 'Look after', 'tulips'],
    ]);

    await press('ann/garden #8 · eve');
    await press('View conversation timeline');
    await shows(`Claude Code\n${terminal.id}`);
    await shows('Too many tulips?\nDelivered · Verified');
    await shows('Thank you. I have looked at it and changed what you asked for.');
    await press('Too many tulips?');
    await press('View event');
    await shows('Event Details');
    await shows('This feedback from GitHub has been returned');
    const menu = (await desktop.run('readMenu')) as { label: string }[];
    expect(menu.map(({ label }) => label)).toContain('Stop automatic reception');
  },
  240_000,
);
