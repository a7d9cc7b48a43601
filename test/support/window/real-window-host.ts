import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createLinuxDesktop } from '../../../app/shell/linux/desktop.js';

/** Opens the application's window, as small as people make it, around a page with the script in the given folder. */
const folder = process.argv[2]!;
const root = join(import.meta.dirname, '../../..');

const { pieces } = createLinuxDesktop({
  helperFile: join(root, 'app/shell/linux/gjs/main.js'),
  settings: {
    id: 'app.tavirn.Tavirn',
    name: 'Tavirn',
    icon: join(root, 'build/icon.png'),
    developing: true,
    hardwareAcceleration: false,
  },
  environment: process.env,
  now: Date.now,
  dataFolder: () => folder,
  held: () => false,
  windowFocused() {},
  windowClosed: () => process.exit(),
  quitAsked: () => process.exit(),
  unavailable: () => process.exit(1),
  report: console.error,
});
const window = pieces.createWindow({
  width: 820,
  height: 620,
  minWidth: 760,
  minHeight: 560,
  title: 'Tavirn',
  theme: 'system',
  bridgeScript: readFileSync(join(folder, 'script.js'), 'utf8'),
});
await window.load({ file: join(root, 'dist/window/index.html') });
