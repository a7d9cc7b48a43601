/*
 * Sends forty messages, one after another, through a driver process that is killed after 40 to 290
 * ms, then asks what became of each and sends it again where need be. One `drive` call is one
 * process: it gets its request on stdin and its answer is read as JSON from stdout. All rounds
 * share one conversation, so the transcript shows how often a message arrived. The outcomes are
 * tallied in `results` and printed at the end.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { claudeInstallation } from '/work/main/test/support/claude-installation.js';
import { placeRuntimePrograms } from '/work/main/test/support/runtime-programs.js';
import { temporaryFolder } from '/work/main/test/support/temporary.js';

test('stress', async () => {
  const { claude, install, home } = await claudeInstallation();
  const manifest = await install();
  const app = temporaryFolder();
  await placeRuntimePrograms(app);
  const conversation = await claude.open();
  await conversation.say('Hello');
  const { instanceId, profile, root } = manifest;
  const context = { runtime: 'claude-code', instanceId, profile, host: 'cli', conversationRef: conversation.id, sessionRef: conversation.id };
  async function drive(command: string, reference: string, killAfter?: number) {
    const child = spawn(process.execPath, [join(app, 'dist/lib/runtime-driver.js'), command, join(root!, 'manifest.json')], { env: { PATH: process.env.PATH, HOME: home, DESKTOP_RUN_SCRIPT: '1' } });
    // A child killed before it has read its input breaks the pipe, and without a listener that
    // error would end the test run.
    child.stdin.on('error', () => {}).end(JSON.stringify({ context, reference, message: `M ${reference.slice(0, 4)}` }));
    const timer = killAfter === undefined ? undefined : setTimeout(() => child.kill('SIGKILL'), killAfter);
    const [out, err, [code]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')]);
    clearTimeout(timer);
    return out ? JSON.parse(out) : { code, err: err.slice(0, 300) };
  }
  const results: any = {};
  for (let i = 0; i < 40; i++) {
    // Round 10 gives '000a' sixteen times over, 64 characters in all. The first four already tell
    // the rounds apart, so they suffice to find the message in the transcript.
    const reference = i.toString(16).padStart(4, '0').repeat(16);
    const delay = 40 + Math.random() * 250;
    await drive('send', reference, delay);
    let answer = await drive('observe', reference);
    let resent = false;
    for (let n = 0; n < 100 && !['ok', 'error'].includes(answer.status); n++) {
      // An unknown message is sent again once; if it is still unknown after that, this is the
      // final answer.
      if (answer.status === 'unknown' && resent) break;
      if (answer.status === 'unknown') { resent = true; answer = await drive('send', reference); }
      else { await new Promise((d) => setTimeout(d, 100)); answer = await drive(answer.status === 'pending' ? 'observe' : 'send', reference); }
    }
    const count = claude.transcript(conversation.id).filter(({ message }) => message === `M ${reference.slice(0, 4)}`).length;
    const key = `${answer.status} ${answer.error ?? ''} x${count} resent=${resent}`;
    results[key] = (results[key] ?? 0) + 1;
  }
  console.log(results);
}, 400000);
