/*
 * Serves one action per process: it logs in to Feishu with the app id and secret from the
 * environment, performs the action with the token it got, and prints the result as one line of
 * JSON. Whatever fails on the way throws before anything is printed.
 */
import { parseArgs } from 'node:util';
import { Failure } from '../../app/lib/contracts/failure.js';
import { prepareNetwork } from '../../app/lib/infrastructure/network.js';
import { origin } from '../reminders/actions.js';
import { createPlatform } from '../reminders/platform.js';
import { testMessage } from '../reminders/sender.js';

/** The older commands for the one Feishu app that the environment names. */
export async function command([action, ...args]: string[]): Promise<void> {
  const options = { mobile: { type: 'string' }, recipient: { type: 'string' } } as const;
  const { mobile = '', recipient = '' } = parseArgs({ args, options }).values;
  const { TAVIRN_FEISHU_APP_ID: appId = '', TAVIRN_FEISHU_SECRET: secret = '' } = process.env;
  await prepareNetwork();
  const platform = createPlatform({ provider: 'feishu', origin });
  const token = await platform.login(appId, secret);
  // An unknown action fails here, after the login, because `perform` is what looks at its name.
  process.stdout.write(`${JSON.stringify(await perform())}\n`);

  async function perform(): Promise<object> {
    switch (action) {
      case 'configure':
        await platform.checkBot(token);
        return { ok: true };
      case 'lookup':
        return { id: await platform.findPerson(token, { mobile }) };
      case 'test':
        // The time in the last argument sets one test apart from the next.
        await platform.send(token, { receiver: 'open_id', address: recipient }, testMessage({}), `test-${Date.now()}`);
        return { ok: true };
      default:
        throw new Failure('invalid_channel_action');
    }
  }
}
