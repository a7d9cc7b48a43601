import Gdk from 'gi://Gdk?version=3.0';
import Gio from 'gi://Gio';
import GLib from 'gi://GLib';
import Gtk from 'gi://Gtk?version=3.0';

import { call, listen } from './bus.js';

const notices = ['org.freedesktop.Notifications', '/org/freedesktop/Notifications', 'org.freedesktop.Notifications'];
const login = ['org.freedesktop.login1', '/org/freedesktop/login1', 'org.freedesktop.login1.Manager'];
const portal = ['org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop', 'org.freedesktop.portal.Settings'];
const keyring = ['org.freedesktop.secrets', '/org/freedesktop/secrets', 'org.freedesktop.Secret.Service'];
const appearance = 'org.freedesktop.appearance';

/** What the application wants of the desktop around its window, and hears from it. */
export function createDesktop({ send, settings, session, system }) {
  if (system) {
    listen(system, login, 'PrepareForSleep', ([goingToSleep]) => {
      if (!goingToSleep) send({ event: 'resumed' });
    });
  }

  if (session) {
    const started = () => send({ event: 'keyring', change: 'started' });
    Gio.bus_watch_name_on_connection(session, keyring[0], Gio.BusNameWatcherFlags.NONE, started, null);
    listen(session, keyring, 'CollectionChanged', ([collection]) => {
      const properties = [keyring[0], collection, 'org.freedesktop.DBus.Properties'];
      const asked = new GLib.Variant('(ss)', ['org.freedesktop.Secret.Collection', 'Locked']);
      call(session, properties, 'Get', asked).then(
        ([locked]) => locked || send({ event: 'keyring', change: 'unlocked' }),
        () => {},
      );
    });
  }

  // GTK 3 knows only its own dark switch, and the page's colour scheme follows that one.
  const setDark = (dark) => (Gtk.Settings.get_default().gtk_application_prefer_dark_theme = dark);
  let ownSettings;
  function followSettings() {
    const schema = Gio.SettingsSchemaSource.get_default()?.lookup('org.gnome.desktop.interface', true);
    if (!schema?.has_key('color-scheme')) return;
    ownSettings = new Gio.Settings({ settings_schema: schema });
    const read = () => setDark(ownSettings.get_string('color-scheme') === 'prefer-dark');
    ownSettings.connect('changed::color-scheme', read);
    read();
  }
  if (session) {
    listen(session, portal, 'SettingChanged', ([group, key, value]) => {
      if (group === appearance && key === 'color-scheme') setDark(value === 1);
    });
    const asked = new GLib.Variant('(ss)', [appearance, 'color-scheme']);
    call(session, portal, 'Read', asked).then(([value]) => setDark(value === 1), followSettings);
  } else followSettings();

  const shown = new Map();
  let takesMarkup = false;
  if (session) {
    listen(session, notices, null, ([id], signal) => {
      if (!shown.has(id)) return;
      if (signal === 'ActionInvoked') send({ event: 'noticeClicked', notice: shown.get(id) });
      if (signal === 'NotificationClosed') {
        send({ event: 'noticeClosed', notice: shown.get(id) });
        shown.delete(id);
      }
    });
    const found = () =>
      call(session, notices, 'GetCapabilities').then(
        ([capabilities]) => {
          takesMarkup = capabilities.includes('body-markup');
          send({ event: 'notices', supported: true });
        },
        () => {},
      );
    // At the start of a session what shows them may come later than the application.
    Gio.bus_watch_name_on_connection(session, notices[0], Gio.BusNameWatcherFlags.AUTO_START, found, null);
  }

  return {
    async notify({ notice, title, body }) {
      const text = takesMarkup ? GLib.markup_escape_text(body, -1) : body;
      const hints = { 'desktop-entry': new GLib.Variant('s', settings.id) };
      const parameters = [settings.name, 0, settings.icon, title, text, ['default', ''], hints, -1];
      const [id] = await call(session, notices, 'Notify', new GLib.Variant('(susssasa{sv}i)', parameters));
      shown.set(id, notice);
    },
    copy(text) {
      const clipboard = Gtk.Clipboard.get(Gdk.Atom.intern('CLIPBOARD', false));
      clipboard.set_text(text, -1);
      clipboard.set_can_store(null);
    },
  };
}
