/** WebKit on Linux has no name for Shift+Tab, which the dialogs and the kit's lists then take for no key of theirs. */
export function nameShiftTab(): void {
  const { get } = Object.getOwnPropertyDescriptor(KeyboardEvent.prototype, 'key')!;
  Object.defineProperty(KeyboardEvent.prototype, 'key', {
    configurable: true,
    get(this: KeyboardEvent) {
      const name = get!.call(this) as string;
      return name === 'Unidentified' && this.keyCode === 9 ? 'Tab' : name;
    },
  });
}
