import Gio from 'gi://Gio';
import Gtk from 'gi://Gtk?version=3.0';

/** What the desktop knows the windows by. Its own "Quit" looks for this action, and without a tray nothing else ends us. */
export function createApplication({ send, settings }) {
  const application = new Gtk.Application({ application_id: settings.id, flags: Gio.ApplicationFlags.NON_UNIQUE });
  const quit = new Gio.SimpleAction({ name: 'quit' });
  quit.connect('activate', () => send({ event: 'quitAsked' }));
  application.add_action(quit);
  application.register(null);
  application.set_accels_for_action('app.quit', ['<Control>q']);
  return application;
}
