/*
 * Shows a small page in a WebKit window and passes its status requests on to the parent process.
 * Each request writes a line to standard output, and the next line on standard input becomes its
 * answer. The questions carry no number, so answers must come back in the order of asking.
 */
import Gio from 'gi://Gio';
import GLib from 'gi://GLib';
import Gtk from 'gi://Gtk?version=3.0';
import JavaScriptCore from 'gi://JavaScriptCore?version=4.1';
import System from 'system';
import WebKit2 from 'gi://WebKit2?version=4.1';

const page = `<!doctype html><title>Bare</title><h1>Bare</h1>
  <script>window.tavirn = { startupStatus: () => webkit.messageHandlers.ask.postMessage('') }</script>`;

Gtk.init(null);
/**
 * Only a start with this variable set lets a driver control the page; the context and the view
 * must both agree to it.
 */
const driven = GLib.getenv('WEBKIT_INSPECTOR_SERVER') !== null;
const context = WebKit2.WebContext.new_ephemeral();
context.set_sandbox_enabled(true);
context.set_automation_allowed(driven);
const content = new WebKit2.UserContentManager();
content.register_script_message_handler_with_reply('ask', null);
const settings = new WebKit2.Settings({ hardware_acceleration_policy: WebKit2.HardwareAccelerationPolicy.NEVER });
const view = new WebKit2.WebView({
  web_context: context,
  user_content_manager: content,
  is_controlled_by_automation: driven,
  settings,
});
// The driver gets the view already in the window instead of a new one.
context.connect('automation-started', (_, session) => session.connect('create-web-view', () => view));

const input = new Gio.DataInputStream({ base_stream: new Gio.UnixInputStream({ fd: 0 }) });
const output = new Gio.UnixOutputStream({ fd: 1 });
const question = new TextEncoder().encode('?\n');
const asking = [];
content.connect('script-message-with-reply-received::ask', (_, message, reply) => {
  const context = message.get_context();
  asking.push((text) => reply.return_value(JavaScriptCore.Value.new_string(context, text)));
  output.write_all(question, null);
  // True keeps the reply open, so it can be given later from the queue.
  return true;
});
const read = () =>
  input.read_line_async(GLib.PRIORITY_DEFAULT, null, (_, result) => {
    const [text] = input.read_line_finish_utf8(result);
    // The end of input means that the parent has gone, and the window goes with it.
    if (text === null) System.exit(0);
    asking.shift()(text);
    read();
  });
read();

const window = new Gtk.Window({ default_width: 1140, default_height: 780 });
window.add(view);
window.show_all();
view.load_html(page, null);
Gtk.main();
