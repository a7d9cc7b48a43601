type Part = object;

/**
 * Stands for parts of the application that are built further down. Nothing may be read from them before that, which no
 * factory does: callbacks come later.
 */
export function later<Parts extends Record<string, Part>>(parts: { [Name in keyof Parts]: () => Parts[Name] }): Parts {
  const standing = Object.entries(parts).map(([name, part]) => {
    const read = (_target: object, member: string | symbol): unknown => {
      let built: Part;
      try {
        built = part();
      } catch (cause) {
        throw new Error(`${name}.${String(member)} is used before ${name} is built`, { cause });
      }
      return Reflect.get(built, member);
    };
    return [name, new Proxy({}, { get: read })];
  });
  return Object.fromEntries(standing) as Parts;
}
