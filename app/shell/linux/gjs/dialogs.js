import GLib from 'gi://GLib';
import Gtk from 'gi://Gtk?version=3.0';

/** Dialogs that belong to a window. An answer of null means that the user turned away. */
export function createDialogs({ windowOf }) {
  // Nothing else keeps a native dialog alive.
  const open = new Set();

  /** Shows a dialog and reads its answer before GTK takes it away. */
  const answered = (dialog, read) =>
    new Promise((done) => {
      dialog.connect('response', (_, response) => {
        done(read(response));
        open.delete(dialog);
        dialog.destroy();
      });
      open.add(dialog);
      dialog.show();
    });

  function chooseFile({ from, title, action, folder = GLib.get_home_dir() }, prepare = () => {}) {
    const dialog = Gtk.FileChooserNative.new(title, windowOf(from), action, null, null);
    dialog.set_modal(true);
    dialog.set_current_folder(folder);
    prepare(dialog);
    return answered(dialog, (response) => (response === Gtk.ResponseType.ACCEPT ? dialog.get_filename() : null));
  }

  return {
    openFile: ({ from, title }) => chooseFile({ from, title, action: Gtk.FileChooserAction.OPEN }),

    saveFile({ from, message = null, defaultPath, filters = [] }) {
      const folder = GLib.path_is_absolute(defaultPath) ? GLib.path_get_dirname(defaultPath) : undefined;
      return chooseFile({ from, title: message, action: Gtk.FileChooserAction.SAVE, folder }, (dialog) => {
        dialog.set_do_overwrite_confirmation(true);
        dialog.set_current_name(GLib.path_get_basename(defaultPath));
        for (const { name, extensions } of filters) {
          const filter = new Gtk.FileFilter();
          filter.set_name(name);
          for (const extension of extensions) filter.add_pattern(`*.${extension}`);
          dialog.add_filter(filter);
        }
      });
    },

    ask({ from, title, message, detail, buttons, defaultButton, cancelButton }) {
      const dialog = new Gtk.MessageDialog({
        transient_for: windowOf(from),
        modal: true,
        title,
        text: message,
        secondary_text: detail,
        message_type: Gtk.MessageType.QUESTION,
      });
      buttons.forEach((label, index) => dialog.add_button(label, index));
      dialog.set_default_response(defaultButton);
      // Escape and the dialog's close button come as negative numbers.
      return answered(dialog, (response) => (response < 0 ? cancelButton : response));
    },
  };
}
