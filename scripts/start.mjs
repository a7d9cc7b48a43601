// `npm start`: the application from source, signed in to a service of its own on this computer.
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { build } from './build.mjs';
import { hasDesktop, startDesktop } from './desktop.mjs';
import { end, main, Sorry, startBeside } from './run.mjs';
import { root, setUp } from './setup.mjs';

const local = join(root, '.local');
const note = join(local, 'running.json');

await main(async () => {
  const visible = hasDesktop();
  await setUp(visible ? ['window'] : ['window', 'virtual']);
  await build();
  mkdirSync(local, { recursive: true, mode: 0o700 });

  let service;
  let desktop;
  let application;
  let interrupted = 0;
  // Ctrl-C may arrive twice, from the terminal and through npm. A later one loses patience.
  const interrupt = () => {
    const now = Date.now();
    if (interrupted && now - interrupted > 1000) application?.kill('SIGKILL');
    else if (!interrupted) application?.kill('SIGTERM');
    interrupted ||= now;
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, interrupt);

  try {
    const running = await runningAddress();
    const chosen = process.env.TAVIRN_OFFICIAL_URL;
    if (!chosen && !running) service = await startService();
    const address = chosen ?? running ?? service.address;
    if (!visible) {
      console.log('There is no desktop here, so Tavirn runs in a virtual one that nobody sees.');
      desktop = await startDesktop({ keyring: running ? undefined : join(local, 'keyring') });
    }
    // A keyring opens only what it has sealed, so each kind of desktop has its own data.
    const data = join(local, visible ? 'data' : 'data-virtual');
    console.log(`Tavirn is starting. Its service is at ${address}; all data is in ${local}. Ctrl-C ends it.`);
    const environment = {
      TAVIRN_DESKTOP_DEV: '1',
      TAVIRN_INTERNAL_CONFIGURATION: '1',
      TAVIRN_OFFICIAL_URL: address,
      TAVIRN_DESKTOP_TEST_DATA: data,
      ...(!visible && { TAVIRN_SIGN_IN: '1' }),
      ...(desktop?.environment ?? process.env),
    };
    let command = [process.execPath, '--enable-source-maps', join(root, 'dist/main.js'), ...process.argv.slice(2)];
    let code = 0;
    while (command && !interrupted) {
      const [program, ...args] = command;
      command = undefined;
      const stdio = ['ignore', 'inherit', 'inherit', 'ipc'];
      application = startBeside(program, args, { cwd: root, env: environment, stdio });
      application.on('message', (message) => (command = message.startAgain));
      [code] = await once(application, 'exit');
    }
    return interrupted ? 0 : (code ?? 1);
  } finally {
    await desktop?.stop();
    await service?.stop();
  }
});

async function startService() {
  const args = [join(root, 'dist/service.js'), '--state', join(local, 'service')];
  const child = startBeside(process.execPath, ['--enable-source-maps', ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const address = await new Promise((done, fail) => {
    child.on('exit', () => fail(new Sorry('The local service could not start.')));
    child.stdout.setEncoding('utf8').on('data', (line) => done(JSON.parse(line).address));
  });
  writeFileSync(note, JSON.stringify({ pid: process.pid, address }));
  return {
    address,
    async stop() {
      rmSync(note, { force: true });
      await end(child);
    },
  };
}

/** The service of another `npm start` in this folder, which the application then only brings to the front. */
async function runningAddress() {
  if (!existsSync(note)) return undefined;
  const { pid, address } = JSON.parse(readFileSync(note, 'utf8'));
  try {
    process.kill(pid, 0);
  } catch {
    return undefined;
  }
  const { hostname, port } = new URL(address);
  const socket = connect(Number(port), hostname);
  const answers = await new Promise((done) => {
    socket.on('connect', () => done(true)).on('error', () => done(false));
  });
  socket.destroy();
  return answers ? address : undefined;
}
