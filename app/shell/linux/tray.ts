import { createListeners } from '../listeners.js';
import type { ShellTray, TrayIcon, TrayItem } from '../shell.js';
import type { Helper, HelperEvent } from './helper.js';

/** The tray as it should be: a new helper gets it told again. */
export function createLinuxTray({ helper, icon }: { helper: Helper; icon: TrayIcon }) {
  const clicks = createListeners();
  let items: (TrayItem | 'separator')[] = [];
  let entries = '[]';
  let menu = 0;
  let tooltip: string | undefined;
  let destroyed = false;

  function open(): void {
    const png = Buffer.from(icon.fallbackPng).toString('base64');
    helper.tell('tray', 'open', { file: icon.file, png, size: icon.size });
  }

  const sendMenu = () => helper.tell('tray', 'setMenu', { number: menu, entries: JSON.parse(entries) as unknown });

  const tray: ShellTray = {
    get destroyed() {
      return destroyed;
    },
    setTooltip(text) {
      if (destroyed || text === tooltip) return;
      tooltip = text;
      helper.tell('tray', 'setTooltip', text);
    },
    setMenu(next) {
      if (destroyed) return;
      items = next;
      const described = JSON.stringify(
        next.map((item) => (item === 'separator' ? item : { label: item.label, enabled: item.enabled })),
      );
      // A menu that looks the same stays open under the user's pointer.
      if (described === entries) return;
      entries = described;
      menu++;
      sendMenu();
    },
    onClick: clicks.add,
    destroy() {
      if (destroyed) return;
      destroyed = true;
      helper.tell('tray', 'close');
    },
  };

  open();
  return {
    tray,
    openAgain(): void {
      if (destroyed) return;
      open();
      if (tooltip !== undefined) helper.tell('tray', 'setTooltip', tooltip);
      sendMenu();
    },
    heard(event: HelperEvent): void {
      if (destroyed) return;
      if (event.event === 'trayClicked') clicks.tell();
      if (event.event !== 'trayChosen' || event.menu !== menu) return;
      const item = items[event.index as number];
      if (item && item !== 'separator' && item.enabled) item.chosen();
    },
  };
}

export type LinuxTray = ReturnType<typeof createLinuxTray>;
