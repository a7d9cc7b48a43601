import GLib from 'gi://GLib';
import Gio from 'gi://Gio';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { createInputMethod } from './input-method.js';
import { createPageBridge } from './page-bridge.js';

const world = 'tavirn';
const [, transport] = Gio.File.new_for_uri(import.meta.url)
  .get_parent()
  .get_child('transport.js')
  .load_contents(null);

const editing = new Set([
  WebKit2.ContextMenuAction.CUT,
  WebKit2.ContextMenuAction.COPY,
  WebKit2.ContextMenuAction.PASTE,
  WebKit2.ContextMenuAction.DELETE,
  WebKit2.ContextMenuAction.SELECT_ALL,
  WebKit2.ContextMenuAction.INSPECT_ELEMENT,
]);

/** The window's one page. It can't leave, open others or ask for anything but through the bridge. */
export function openPage({ options, settings, pages, tell }) {
  const content = new WebKit2.UserContentManager();
  const { TOP_FRAME } = WebKit2.UserContentInjectedFrames;
  const { START } = WebKit2.UserScriptInjectionTime;
  content.add_script(WebKit2.UserScript.new(options.bridgeScript, TOP_FRAME, START, null, null));
  content.add_script(
    WebKit2.UserScript.new_for_world(new TextDecoder().decode(transport), TOP_FRAME, START, world, null, null),
  );
  const bridge = createPageBridge({ content, world, tell });

  const driven = GLib.getenv('WEBKIT_INSPECTOR_SERVER') !== null;
  const view = new WebKit2.WebView({
    web_context: pages.context,
    user_content_manager: content,
    is_controlled_by_automation: driven,
    settings: new WebKit2.Settings({
      hardware_acceleration_policy: settings.hardwareAcceleration
        ? WebKit2.HardwareAccelerationPolicy.ALWAYS
        : WebKit2.HardwareAccelerationPolicy.NEVER,
      enable_developer_extras: settings.developing,
      enable_write_console_messages_to_stdout: settings.developing,
      enable_page_cache: false,
    }),
  });
  if (driven) {
    pages.context.set_automation_allowed(true);
    pages.context.connect('automation-started', (_, session) => session.connect('create-web-view', () => view));
  } else {
    // A test's driver types past it, and with it WebKit sometimes never tells the driver of the window.
    view.set_input_method_context(createInputMethod(view));
  }

  let address = null;
  let loading = null;
  view.connect('load-changed', (_, event) => {
    if (event === WebKit2.LoadEvent.STARTED) bridge.forget();
    if (event === WebKit2.LoadEvent.FINISHED) {
      loading?.done();
      loading = null;
    }
  });
  view.connect('load-failed', (_, _event, failed, error) => {
    if (error.matches(WebKit2.NetworkError, WebKit2.NetworkError.CANCELLED)) return true;
    loading?.failed(new Error(`page_load_failed:${failed} ${error.message}`));
    loading = null;
    return true;
  });
  view.connect('create', () => null);
  view.connect('decide-policy', (_, decision, type) => {
    if (type === WebKit2.PolicyDecisionType.RESPONSE) return false;
    const [asked] = decision.get_navigation_action().get_request().get_uri().split('#');
    if (type === WebKit2.PolicyDecisionType.NAVIGATION_ACTION && asked === address) decision.use();
    else {
      decision.ignore();
      tell('navigated');
    }
    return true;
  });
  view.connect('permission-request', (_, request) => {
    request.deny();
    return true;
  });
  view.connect('context-menu', (_, menu) => {
    for (const item of menu.get_items()) if (!editing.has(item.get_stock_action())) menu.remove(item);
    return menu.get_n_items() === 0;
  });
  /** Scripts that the page hasn't run yet. */
  let unanswered = 0;
  let replaced = false;
  view.connect('web-process-terminated', () => replaced || tell('pageLost'));

  return {
    view,
    push: bridge.push,
    answer: bridge.answer,
    load({ file, address: given }) {
      address = file ? pages.addressOf(file) : given;
      loading?.failed(new Error('page_replaced'));
      // One that hangs would keep its place.
      replaced = unanswered > 0;
      if (replaced) view.terminate_web_process();
      replaced = false;
      return new Promise((done, failed) => {
        loading = { done, failed };
        view.load_uri(address);
      });
    },
    runScript(source) {
      unanswered++;
      return new Promise((done, failed) => {
        view.evaluate_javascript(source, -1, null, null, null, (_, result) => {
          unanswered--;
          try {
            done(view.evaluate_javascript_finish(result).to_json(0));
          } catch (error) {
            failed(error);
          }
        });
      });
    },
    clearCookiesAndCache() {
      const { COOKIES, DISK_CACHE, MEMORY_CACHE } = WebKit2.WebsiteDataTypes;
      const manager = pages.context.get_website_data_manager();
      return new Promise((done, failed) => {
        manager.clear(COOKIES | DISK_CACHE | MEMORY_CACHE, 0, null, (_, result) => {
          try {
            done(manager.clear_finish(result));
          } catch (error) {
            failed(error);
          }
        });
      });
    },
  };
}
