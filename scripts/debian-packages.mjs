// What Tavirn needs from the system, for each what it is for and how to see that it is there.
// One list for every distribution: only Debian's names are known, the traces are the same everywhere.

/** @typedef {{ name: string, why: string, command?: string, typelib?: string, file?: string }} SystemPackage */

/** @type {Record<'install' | 'agents' | 'window' | 'virtual' | 'tests' | 'real', SystemPackage[]>} */
export const systemPackages = {
  /** While npm packages are installed: SQLite is compiled where no ready-made binary fits. */
  install: [
    { name: 'python3', why: 'to compile the SQLite binding', command: 'python3' },
    { name: 'make', why: 'to compile the SQLite binding', command: 'make' },
    { name: 'g++', why: 'to compile the SQLite binding', command: 'g++' },
  ],
  agents: [{ name: 'python3', why: 'one of the agents to try the application with', command: 'python3' }],
  window: [
    { name: 'gjs', why: 'the window, tray and dialogs', command: 'gjs' },
    { name: 'gir1.2-webkit2-4.1', why: 'the page inside the window', typelib: 'WebKit2-4.1' },
    { name: 'gir1.2-dbusmenu-glib-0.4', why: "the tray's menu", typelib: 'Dbusmenu-0.4' },
    { name: 'xdg-utils', why: 'to open links in your browser', command: 'xdg-open' },
    { name: 'gnome-keyring', why: 'to keep the login secret', command: 'gnome-keyring-daemon' },
  ],
  virtual: [
    { name: 'xvfb', why: 'a display where there is none', command: 'Xvfb' },
    { name: 'dbus-daemon', why: 'a session bus where there is none', command: 'dbus-daemon' },
    {
      name: 'dbus-session-bus-common',
      why: 'a session bus where there is none',
      file: '/usr/share/dbus-1/session.conf',
    },
  ],
  tests: [
    { name: 'xdotool', why: 'to press keys in the real window', command: 'xdotool' },
    { name: 'openbox', why: 'to close the real window as a user does', command: 'openbox' },
    { name: 'webkit2gtk-driver', why: 'to drive the real window', command: 'WebKitWebDriver' },
    {
      name: 'chromium-headless-shell',
      why: 'to test the pages in a second browser',
      command: 'chromium-headless-shell',
    },
    { name: 'fonts-noto-cjk', why: 'Chinese texts in screenshots', file: '/usr/share/fonts/opentype/noto' },
  ],
  real: [
    { name: 'tmux', why: 'terminals for real agents', command: 'tmux' },
    { name: 'git', why: 'what real agents work on', command: 'git' },
    { name: 'iproute2', why: 'a network that ends at this computer', command: 'ip' },
  ],
};
