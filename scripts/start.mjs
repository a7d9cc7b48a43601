// `npm start`: the application from source, signed in to a service of its own on this computer. With `-- --own-agents`
// it finds the user's agents in place of those that come with the service.
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { build, isBuilt } from './build.mjs';
import { hasDesktop, startDesktop } from './desktop.mjs';
import { end, main, Sorry, startBeside } from './run.mjs';
import { npmPackagesComplete, root, runningNote, setUp } from './setup.mjs';

const local = join(root, '.local');
/** The home of the agents that come with the service. Those who really work here are never touched. */
const agents = join(local, 'agents');

const ownAgents = process.argv.includes('--own-agents');
const options = process.argv.slice(2).filter((option) => option !== '--own-agents');

await main(async () => {
  const visible = hasDesktop();
  if (isRunning() && !(npmPackagesComplete() && isBuilt())) {
    throw new Sorry(
      'Tavirn runs from this folder, and its code has changed since. End it first: Ctrl-C in its terminal.',
    );
  }
  await setUp(['agents', 'window', ...(visible ? [] : ['virtual'])]);
  mkdirSync(local, { recursive: true, mode: 0o700 });
  // A keyring opens only what it has sealed, and connections name the agents of one home, so each kind has its own data.
  const data = join(local, ['data', ...(visible ? [] : ['virtual']), ...(ownAgents ? ['own-agents'] : [])].join('-'));
  const chosen = process.env.TAVIRN_OFFICIAL_URL;
  const running = chosen ? undefined : await serviceOfAnotherStart(data);
  await build();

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
    if (!chosen && running?.data !== data) service = running ? inheritService(data) : await startService(data);
    const address = chosen ?? (running ?? service).address;
    if (!visible) {
      console.log('There is no desktop here, so Tavirn runs in a virtual one that nobody sees.');
      desktop = await startDesktop({ keyring: running ? undefined : join(local, 'keyring') });
    }
    console.log(
      running?.data === data
        ? 'Tavirn is running already. Its window comes to the front.'
        : `Tavirn is starting. Its service is at ${address}; all data is in ${local}. Ctrl-C ends it.`,
    );
    const environment = {
      TAVIRN_DESKTOP_DEV: '1',
      TAVIRN_INTERNAL_CONFIGURATION: '1',
      TAVIRN_OFFICIAL_URL: address,
      // Feishu and Lark speak alike, so that one place is enough for the reminders.
      ...(!chosen && {
        TAVIRN_PLATFORMS: `${address}/platforms`,
        REMINDER_PLATFORM: `${address}/platforms/open.feishu.cn`,
      }),
      TAVIRN_DESKTOP_TEST_DATA: data,
      ...(!ownAgents && {
        TAVIRN_AGENT_HOME: agents,
        TAVIRN_AGENT_PATH: [join(agents, 'bin'), '/usr/bin', '/bin'].join(delimiter),
      }),
      ...(!visible && { TAVIRN_SIGN_IN: '1' }),
      ...(desktop?.environment ?? process.env),
    };
    let command = [process.execPath, '--enable-source-maps', join(root, 'dist/main.js'), ...options];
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

async function startService(data) {
  const args = [join(root, 'dist/service.js'), '--state', join(local, 'service'), '--agents', agents];
  const child = startBeside(process.execPath, ['--enable-source-maps', ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const address = await new Promise((done, fail) => {
    child.on('exit', () => fail(new Sorry('The local service could not start.')));
    child.stdout.setEncoding('utf8').on('data', (line) => done(JSON.parse(line).address));
  });
  writeFileSync(runningNote, JSON.stringify({ address, data }));
  return {
    address,
    async stop() {
      rmSync(runningNote, { force: true });
      await end(child);
    },
  };
}

/** Runs the service from when the start that runs it now has ended. */
function inheritService(data) {
  const stdio = ['ignore', 'ignore', 'ignore', openSync(local, 'r')];
  const waiting = startBeside('flock', ['3'], { stdio });
  const service = once(waiting, 'exit')
    .then(([code]) => (code === 0 ? startService(data) : undefined))
    .catch((error) => console.error(error.message));
  return {
    async stop() {
      waiting.kill();
      await (await service)?.stop();
    },
  };
}

/** Whether the folder's lock was free. It goes with the process. */
function lock(folder) {
  const stdio = ['ignore', 'ignore', 'ignore', folder];
  return spawnSync('flock', ['--nonblock', '3'], { stdio }).status !== 1;
}

/** Whether another start has come as far as to run its service: until then it may still be building. */
function isRunning() {
  if (!existsSync(runningNote)) return false;
  const folder = openSync(local, 'r');
  const isFree = lock(folder);
  closeSync(folder);
  return !isFree;
}

/**
 * The service that another `npm start` in this folder runs, and the data of its application; undefined when this one is
 * to run it.
 */
async function serviceOfAnotherStart(data) {
  const folder = openSync(local, 'r');
  for (const end = Date.now() + 60_000; Date.now() < end; await new Promise((next) => setTimeout(next, 100))) {
    if (lock(folder)) {
      rmSync(runningNote, { force: true });
      return undefined;
    }
    const other = existsSync(runningNote) ? JSON.parse(readFileSync(runningNote, 'utf8')) : undefined;
    // Its application has to come first: this one then only brings it to the front.
    if (other && (other.data !== data || existsSync(join(data, 'instance.sock')))) return other;
  }
  throw new Sorry('Another `npm start` in this folder is stuck. Please end it first.');
}
