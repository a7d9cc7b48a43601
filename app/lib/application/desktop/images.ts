import { join } from 'node:path';
import type { ShellApp, TrayIcon } from '../../../shell/shell.js';

type Place = Pick<ShellApp, 'packaged' | 'resourcesFolder' | 'applicationFolder'>;

/** Where an image of the build lies: "icon.png" or "trayTemplate.png". */
export function applicationImage({ packaged, resourcesFolder, applicationFolder }: Place, name: string): string {
  return packaged ? join(resourcesFolder, name) : join(applicationFolder, 'build', name);
}

/** 16 by 16 pixels of nothing: the tray keeps its place, and its menu, without an image. */
const blank = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAEklEQVR42mNgGAWjYBSMAggAAAQQAAGvRYgsAAAAAElFTkSuQmCC',
  'base64',
);

export function trayIcon(place: Place, platform: NodeJS.Platform): TrayIcon {
  if (platform !== 'darwin') {
    return { file: applicationImage(place, 'icon.png'), fallbackPng: blank, template: false, size: 18 };
  }
  const file = applicationImage(place, 'trayTemplate.png');
  return { file, fallbackPng: blank, template: true, fallbackTitle: 'Tavirn' };
}
