import Gio from 'gi://Gio';

/** What nothing holds, the collector closes, and its signals stay away. */
const open = new Set();

export function busOrNull(type) {
  try {
    const bus = Gio.bus_get_sync(type, null);
    open.add(bus);
    return bus;
  } catch {
    return null;
  }
}

/** Calls a method of `[bus name, path, interface]` and gives the list of what it returns. */
export function call(bus, [name, path, face], method, parameters = null) {
  return new Promise((done, failed) => {
    bus.call(name, path, face, method, parameters, null, Gio.DBusCallFlags.NONE, -1, null, (_, result) => {
      try {
        done(bus.call_finish(result).recursiveUnpack());
      } catch (error) {
        failed(error);
      }
    });
  });
}

/** Calls back with the arguments of a signal, and its name; every signal of the interface if none is named. */
export function listen(bus, [name, path, face], signal, heard) {
  bus.signal_subscribe(name, face, signal, path, null, Gio.DBusSignalFlags.NONE, (...event) =>
    heard(event[5].recursiveUnpack(), event[4]),
  );
}
