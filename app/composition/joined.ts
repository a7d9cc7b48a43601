type All<Part> = (Part extends unknown ? (part: Part) => void : never) extends (whole: infer Whole) => void
  ? Whole
  : never;

/** One record of what several parts give. That a member is missing, the compiler tells; that it comes twice, this does. */
export function joined<Parts extends object[]>(...parts: Parts): All<Parts[number]> {
  const whole: Record<string, unknown> = {};
  for (const [name, value] of parts.flatMap((part) => Object.entries(part))) {
    if (Object.hasOwn(whole, name)) throw new Error(`${name} is given by two parts of the application`);
    whole[name] = value;
  }
  return whole as All<Parts[number]>;
}
