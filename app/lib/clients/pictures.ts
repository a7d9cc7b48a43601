const types = new Set(['image/png', 'image/jpeg', 'image/webp', 'image/gif']);

const typeOf = (headers: Headers) => headers.get('content-type')?.split(';', 1)[0]!.trim().toLowerCase() ?? '';

/** Whether an answer holds a picture of a kind that the window shows. */
export const isPicture = ({ ok, headers }: Response): boolean => ok && types.has(typeOf(headers));

export const dataURL = ({ headers }: Response, bytes: Buffer): string =>
  `data:${typeOf(headers)};base64,${bytes.toString('base64')}`;
