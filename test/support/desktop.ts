import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { linesOf } from '../../app/lib/host/lines.js';
import { startDesktop } from '../../scripts/desktop.mjs';

/** A private Linux desktop whose tray, notifications, settings and power events the test plays. */
export async function startScriptedDesktop() {
  const session = await startDesktop();
  const { environment } = session;
  environment.DBUS_SYSTEM_BUS_ADDRESS = environment.DBUS_SESSION_BUS_ADDRESS;

  const services = spawn('gjs', ['-m', join(import.meta.dirname, 'desktop-services.js')], {
    env: environment,
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const ended = new Promise((done) => services.on('exit', done));
  const waiting: { done(value: any): void; failed(error: Error): void }[] = [];
  const events: { tray?: string; notice?: { title: string; body: string } }[] = [];
  await new Promise<void>((started) => {
    linesOf(services.stdout).on('data', (line: string) => {
      const message = JSON.parse(line) as {
        done?: unknown;
        failure?: string;
        started?: true;
      } & (typeof events)[number];
      if (message.started) started();
      else if ('done' in message) waiting.shift()!.done(message.done);
      else if (message.failure) waiting.shift()!.failed(new Error(message.failure));
      else events.push(message);
    });
  });

  return {
    environment,
    /** Tray registrations and notifications so far. */
    events,
    /** One of the commands of desktop-services.js. */
    run(command: string, argument?: unknown): Promise<any> {
      services.stdin.write(`${JSON.stringify([command, argument])}\n`);
      return new Promise((done, failed) => waiting.push({ done, failed }));
    },
    async stop(): Promise<void> {
      services.stdin.end();
      await ended;
      await session.stop();
    },
  };
}
