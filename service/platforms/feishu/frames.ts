/** One message on an event connection. On the wire it is a protobuf message. */
export interface Frame {
  service: number;
  /** 0: about the connection itself, 1: an event. */
  method: number;
  headers: Record<string, string>;
  payload: Buffer;
}

/**
 * Protobuf field numbers. Those in `numbers` carry varints, while `headers` and `payload` below
 * carry bytes with a length in front. encodeFrame and decodeFrame both read them from here, so the
 * two directions can't drift apart.
 */
const numbers = { sequence: 1, log: 2, service: 3, method: 4 };
const headers = 5;
const payload = 8;

/**
 * Writes seven bits per byte, lowest first, and adds 128 to each byte that has another after it:
 * 300 becomes 172, 2. Division instead of bit shifts keeps values above 32 bits whole.
 */
function varint(value: number): Buffer {
  const bytes: number[] = [];
  for (let rest = value; ; rest = Math.floor(rest / 128)) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
}

const number = (field: number, value: number) => Buffer.concat([varint(field * 8), varint(value)]);
/**
 * The 2 in the key says that a length follows. It is counted in bytes, since a text outside ASCII
 * has more bytes than characters.
 */
const bytes = (field: number, value: Buffer | string) =>
  Buffer.concat([varint(field * 8 + 2), varint(Buffer.byteLength(value)), Buffer.from(value)]);

export function encodeFrame(frame: Frame): Buffer {
  return Buffer.concat([
    number(numbers.sequence, 0),
    number(numbers.log, 0),
    number(numbers.service, frame.service),
    number(numbers.method, frame.method),
    ...Object.entries(frame.headers).map((entry) =>
      bytes(headers, Buffer.concat([bytes(1, entry[0]), bytes(2, entry[1])])),
    ),
    bytes(payload, frame.payload),
  ]);
}

/** The fields of a protobuf message that has only numbers, texts and messages. */
function* fieldsOf(message: Buffer): Generator<[field: number, value: number | Buffer]> {
  let at = 0;
  // Reads one varint and moves the shared `at` past it, so the order of the calls below matters:
  // first the key, then the number or length.
  const next = () => {
    let value = 0;
    for (let factor = 1; ; factor *= 128) {
      const byte = message[at++];
      if (byte === undefined) throw new RangeError('the message ends too early');
      value += (byte % 128) * factor;
      if (byte < 128) return value;
    }
  };
  while (at < message.length) {
    const tag = next();
    const value = next();
    // For anything but a number, `value` is the length. The first `at` is evaluated before the
    // second moves it, so the slice starts where the content does. It shares memory with
    // `message`.
    if (tag % 8 === 0) yield [Math.floor(tag / 8), value];
    else yield [Math.floor(tag / 8), message.subarray(at, (at += value))];
  }
}

export function decodeFrame(message: Buffer): Frame {
  const frame: Frame = { service: 0, method: 0, headers: {}, payload: Buffer.alloc(0) };
  for (const [field, value] of fieldsOf(message)) {
    if (field === numbers.service) frame.service = Number(value);
    else if (field === numbers.method) frame.method = Number(value);
    else if (field === payload) frame.payload = value as Buffer;
    else if (field === headers) {
      // A header is a message of its own. Its parts are taken by position and not by field number,
      // so the key has to come before the text, as encodeFrame writes it.
      const [key = '', text = ''] = [...fieldsOf(value as Buffer)].map(([, part]) => String(part));
      frame.headers[key] = text;
    }
  }
  return frame;
}
