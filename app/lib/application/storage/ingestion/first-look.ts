/** Goes once through all events, in the order of their ids. Some are done before their turn, together with others. */
export function createFirstLook(portion: (after: string) => string[], done: boolean) {
  /** The last event that it came to; null at the end. */
  let position: string | null = done ? null : '';
  const ahead = new Set<string>();

  return {
    get begun() {
      return position !== '' || ahead.size > 0;
    },
    get done() {
      return position === null;
    },
    /** What it hasn't come to yet needs no second look. */
    hasSeen: (event: string) => position === null || event <= position || ahead.has(event),
    saw(event: string): void {
      if (position !== null && event > position) ahead.add(event);
    },
    /** The events whose turn it is. */
    next(): string[] {
      const events = portion(position!);
      position = events.at(-1) ?? null;
      return events.filter((event) => !ahead.delete(event));
    },
  };
}
