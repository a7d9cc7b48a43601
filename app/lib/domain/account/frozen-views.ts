import type { Frozen } from '../../contracts/profile.js';

/**
 * Frozen copies of plain data, one for each object for as long as it lives. A record that reuses members of another
 * record's view shows the very same members, so readers notice a change by identity.
 */
export function createFrozenViews() {
  const views = new WeakMap<object, object>();

  function view<Value>(value: Value): Frozen<Value> {
    if (typeof value !== 'object' || value === null) return value as Frozen<Value>;
    let copy = views.get(value);
    if (!copy) {
      copy = Array.isArray(value)
        ? value.map(view)
        : Object.fromEntries(Object.entries(value).map(([name, member]) => [name, view(member)]));
      views.set(value, Object.freeze(copy));
      views.set(copy, copy);
    }
    return copy as Frozen<Value>;
  }

  return {
    view,
    /** For an object whose own members were changed in place. */
    drop: (value: object) => void views.delete(value),
  };
}
