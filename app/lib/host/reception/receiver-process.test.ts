/*
 * Tests the receiver process host against small scripted programs. `launched` runs a source text
 * as the Bridge and gathers records, diagnostics, error names and the exit in one list, `seen`, so
 * a test can check their order across kinds. Tests wait by polling `seen` or awaiting `exit`. One
 * test leaves the process out and asks its questions over a plain stream with a held clock.
 */
import { writeFileSync } from 'node:fs';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { scriptedBridge } from '../../../../test/support/bridge/scripted-bridge.js';
import { heldClock } from '../../../../test/support/clock.js';
import { receiverResolutions } from './bridge-resolution.js';
import { createReceiverProcessHost } from './receiver-process.js';

function launched(source: string, bridge = scriptedBridge()) {
  const seen: unknown[] = [];
  const host = createReceiverProcessHost({
    binary: () => bridge.binary,
    environment: () => process.env,
    now: () => 0,
  });
  // Settles after the exit entry is pushed, so whoever awaits `exit` finds that entry in `seen`.
  let ended!: () => void;
  const exit = new Promise<void>((done) => (ended = done));
  bridge.runs(source);
  const running = host.launch('bridge.json', {
    record: (record) => void seen.push(record),
    diagnostic: (message, fields) => void seen.push([message, fields]),
    error: (failure) => void seen.push(failure.name),
    exit(code, signal) {
      seen.push({ code, signal });
      ended();
    },
  });
  onTestFinished(async () => {
    await running.drain();
    await exit;
  });
  return { seen, running, exit };
}

const unstructured = ['接收进程返回了非结构化诊断', { level: 'info' }];

test('lines come through in order, cut anywhere', async () => {
  // The text before 名 takes 28 bytes and the character itself three, so a cut after 29 falls
  // inside it. The 131,073 y's that follow have no line end and exceed the longest line by one.
  const { seen, running } = launched(`
    const line = Buffer.from('{"module":"codex","status":"名"}\\n');
    process.stdout.write(line.subarray(0, 29));
    setTimeout(() => process.stdout.write(Buffer.concat([line.subarray(29), Buffer.alloc(2 ** 17 + 1, 'y')])), 30);
    channel.once('data', () => say({ module: 'service', status: 'healthy' }));`);
  const first = [{ module: 'codex', status: '名' }, ['接收进程诊断超出长度限制，内容已省略', { truncated: true }]];
  await expect.poll(() => seen).toEqual(first);
  // The next record has to parse by itself, which shows that nothing of the dropped text was put
  // before it.
  running.wakeReviews();
  await expect.poll(() => seen).toEqual([...first, { module: 'service', status: 'healthy' }]);
});

test('of foreign text comes only its code', async () => {
  const { seen, running, exit } = launched(`
    process.exitCode = 3;
    process.stderr.write('bridge_already_running: pid 12\\nx: secret\\nnull\\n');`);
  // `null` is valid JSON but no record, so it ends like the line without a code. Neither the pid
  // nor `secret` comes through.
  await expect.poll(() => seen).toEqual([['bridge_already_running', { level: 'error' }], unstructured, unstructured]);
  await running.drain();
  await exit;
  expect(seen.at(-1)).toEqual({ code: 3, signal: null });
});

test('the running Bridge answers on its channel, one question at a time, also while it finishes its work', async () => {
  const { running, seen, exit } = launched(`
    process.removeAllListeners('SIGUSR1');
    process.on('SIGUSR1', () => say({ status: 'finishing' }));
    require('node:readline').createInterface({ input: channel }).on('line', (line) => {
      const { request, task } = JSON.parse(line);
      if (request === 'review-wake') return process.exit();
      channel.write('nonsense\\n' + JSON.stringify({ request: 'another', error: '' }) + '\\n');
      channel.write(JSON.stringify({ request, error: task === 'known' ? '' : 'no_such_task' }) + '\\n');
    });
    say({ status: 'started' });
  `);
  // Waits until the script has its listeners in place, before any question or signal is sent.
  await expect.poll(() => seen).toHaveLength(1);
  const first = running.confirmResolution('known', 'ack');
  await expect(running.confirmResolution('known', 'ack')).rejects.toThrow('resolution_receiver_busy');
  // The script first writes a line that isn't JSON and an answer to another request. Both must be
  // passed over.
  await expect(first).resolves.toEqual({ ok: true });

  let told = 0;
  const drained = running.drain(() => told++);
  await expect.poll(() => seen).toContainEqual({ status: 'finishing' });
  await expect(running.confirmResolution('other', 'fail')).rejects.toThrow('no_such_task');
  // The wake line is what makes this script exit, so the drain can't finish before it.
  running.wakeReviews();
  await drained;
  await exit;
  expect(told).toBe(1);
  await running.drain(() => told++);
  expect(told).toBe(1);
  await expect(running.confirmResolution('known', 'ack')).rejects.toThrow('resolution_channel_unavailable');
});

test('a question fails when its time is over or the channel ends, and the next one has its own answer', async () => {
  const clock = heldClock();
  const channel = new PassThrough();
  const resolve = receiverResolutions(channel, clock.timers);
  const late = resolve('one', 'ack');
  // Attached before the clock moves, so the rejection has a handler when it comes.
  const failed = expect(late).rejects.toThrow('resolution_status_unavailable');
  await clock.advance(30_000);
  await failed;
  const cut = expect(resolve('two', 'ack')).rejects.toThrow('resolution_status_unavailable');
  channel.destroy();
  await cut;
  expect(clock.pending).toBe(0);
});

test('a program that cannot begin counts as ended', async () => {
  const bridge = scriptedBridge();
  // The file is there but its interpreter isn't, so the spawn fails without a pid and `launch`
  // reports the exit itself.
  writeFileSync(bridge.binary, '#!/no/such/interpreter\n');
  const { seen, exit } = launched('', bridge);
  await exit;
  expect(seen).toEqual(['Error', { code: null, signal: null }]);
});
