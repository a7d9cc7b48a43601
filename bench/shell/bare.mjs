// The least that a Node process with a web page in a window can be: what the shell is measured against.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { join } from 'node:path';

const window = spawn('gjs', ['-m', join(import.meta.dirname, 'bare-window.js')], {
  stdio: ['pipe', 'pipe', 'inherit'],
});
createInterface({ input: window.stdout }).on('line', () => window.stdin.write('ready\n'));
window.on('exit', () => process.exit());
// For those who look after something: waking up costs, whatever they do then.
if (process.argv[2] === 'awake') setInterval(() => {}, 1000);
