/** The code under which a failure may be logged or reported. */
export function pluginError(value: unknown, fallback?: string): string;
