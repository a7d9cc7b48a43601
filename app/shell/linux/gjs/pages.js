import Gio from 'gi://Gio';
import GLib from 'gi://GLib';
import Soup from 'gi://Soup?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';

const scheme = 'tavirn-page';
const origin = `${scheme}://window`;

const contentPolicy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "connect-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');

const types = new Map([
  ['html', 'text/html'],
  ['js', 'text/javascript'],
  ['css', 'text/css'],
  ['json', 'application/json'],
  ['svg', 'image/svg+xml'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['woff2', 'font/woff2'],
]);

// Where user namespaces are forbidden, WebKit ends the whole process instead of failing. Tried while GTK starts.
const probe = startProbe();

/** Where the window's page, its files and its storage come from. */
export function createPages({ send, storage }) {
  let folder = null;
  // Its look at its own memory takes a third of what the page does while nothing happens.
  const memory = new WebKit2.MemoryPressureSettings();
  memory.set_poll_interval(600);
  const context = new WebKit2.WebContext({
    memory_pressure_settings: memory,
    website_data_manager: new WebKit2.WebsiteDataManager({
      base_data_directory: GLib.build_filenamev([storage, 'data']),
      base_cache_directory: GLib.build_filenamev([storage, 'cache']),
    }),
  });
  context.set_cache_model(WebKit2.CacheModel.DOCUMENT_VIEWER);
  if (sandboxWorks()) context.set_sandbox_enabled(true);
  else send({ event: 'missing', what: 'sandbox' });
  context.get_security_manager().register_uri_scheme_as_secure(scheme);
  context.register_uri_scheme(scheme, serve);
  context.connect('download-started', (_, download) => download.cancel());

  function serve(request) {
    const path = GLib.uri_parse(request.get_uri(), GLib.UriFlags.NONE).get_path();
    const file = folder?.resolve_relative_path(path.replace(/^\/+/, ''));
    const type = types.get(path.split('.').pop());
    try {
      if (!type || !file.has_prefix(folder)) throw new Error('not_found');
      const response = new WebKit2.URISchemeResponse({
        stream: file.read(null),
        stream_length: file.query_info('standard::size', Gio.FileQueryInfoFlags.NONE, null).get_size(),
      });
      response.set_content_type(type);
      const headers = Soup.MessageHeaders.new(Soup.MessageHeadersType.RESPONSE);
      headers.append('Content-Security-Policy', contentPolicy);
      // Module scripts are requested across origins, even from their own.
      headers.append('Access-Control-Allow-Origin', origin);
      response.set_http_headers(headers);
      request.finish_with_response(response);
    } catch (error) {
      request.finish_error(GLib.Error.new_literal(Gio.io_error_quark(), Gio.IOErrorEnum.NOT_FOUND, error.message));
    }
  }

  return {
    context,
    /** The address of a page file, whose folder the page may read from now on. */
    addressOf(path) {
      const file = Gio.File.new_for_path(path);
      folder = file.get_parent();
      return `${origin}/${encodeURIComponent(file.get_basename())}`;
    },
  };
}

function startProbe() {
  if (!GLib.find_program_in_path('bwrap') || !GLib.find_program_in_path('xdg-dbus-proxy')) return null;
  return Gio.Subprocess.new(
    ['bwrap', '--unshare-all', '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev', 'true'],
    Gio.SubprocessFlags.STDERR_SILENCE,
  );
}

function sandboxWorks() {
  probe?.wait(null);
  return probe?.get_successful() ?? false;
}
