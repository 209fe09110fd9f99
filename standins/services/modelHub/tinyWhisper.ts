/** Writes a Whisper model of a kilobyte, which the real engine loads and runs. */

type Field = readonly [number: number, value: number | string | Uint8Array];

const types = { float: 1, integer: 7 } as const;

const varint = (value: number): number[] =>
  value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))];

/** A message of the form in which such models are written. */
function message(...fields: Field[]): Buffer {
  const parts = fields.map(([number, value]) => {
    if (typeof value === 'number') return Buffer.from([...varint(number * 8), ...varint(value)]);
    const bytes = Buffer.from(value as Uint8Array);
    const head = [...varint(number * 8 + 2), ...varint(bytes.length)];
    return Buffer.concat([Buffer.from(head), bytes]);
  });
  return Buffer.concat(parts);
}

const node = (operation: string, inputs: readonly string[], output: string): Field => [
  1,
  message(...inputs.map((name): Field => [1, name]), [2, output], [4, operation]),
];

const weights = (name: string, sizes: readonly number[], values: Float32Array): Field => [
  5,
  message(
    ...sizes.map((size): Field => [1, size]),
    [2, types.float],
    [8, name],
    [9, new Uint8Array(values.buffer)],
  ),
];

/** What goes in (11) or comes out (12). */
const port = (number: 11 | 12, name: string, type: number = types.float): Field => [
  number,
  message([1, name], [2, message([1, message([1, type])])]),
];

function model(graph: readonly Field[], facts: Record<string, string | number> = {}): Buffer {
  return message(
    [1, 8],
    [7, message([2, 'graph'], ...graph)],
    [8, message([2, 13])],
    ...Object.entries(facts).map(([key, value]): Field => {
      return [14, message([1, key], [2, String(value)])];
    }),
  );
}

/** The files of a model that says `pieces` for any sound, and nothing for silence. */
export function writeTinyWhisper(pieces: readonly string[]) {
  const tokenOf = (place: number) => pieces.length + place;
  const [end, start, chinese, transcribe, plain, other, size] = [
    tokenOf(0),
    tokenOf(1),
    tokenOf(2),
    tokenOf(3),
    tokenOf(4),
    tokenOf(5),
    tokenOf(6),
  ];
  // Each row holds what follows a token.
  const next = new Float32Array(size * size);
  next[plain * size] = 1;
  pieces.forEach((_, piece) => (next[piece * size + piece + 1] = 1));
  const quiet = new Float32Array(size).fill(0.1, end, end + 1);
  const encoder = model(
    [
      node('ReduceMax', ['mel'], 'k'),
      node('Identity', ['k'], 'v'),
      port(11, 'mel'),
      port(12, 'k'),
      port(12, 'v'),
    ],
    {
      model_type: 'whisper-tiny',
      n_mels: 80,
      n_text_layer: 1,
      n_text_ctx: 448,
      n_text_state: 1,
      n_vocab: size,
      sot: start,
      eot: end,
      blank_id: other,
      translate: other,
      transcribe,
      no_timestamps: plain,
      no_speech: other,
      is_multilingual: 1,
      sot_sequence: [start, chinese, transcribe].join(','),
      all_language_tokens: chinese,
      all_language_codes: 'zh',
    },
  );
  const decoder = model([
    node('Gather', ['next', 'tokens'], 'row'),
    node('Mul', ['row', 'k'], 'loud'),
    node('Add', ['loud', 'quiet'], 'logits'),
    node('Identity', ['selfK'], 'outK'),
    node('Identity', ['selfV'], 'outV'),
    weights('next', [size, size], next),
    weights('quiet', [size], quiet),
    port(11, 'tokens', types.integer),
    ...['selfK', 'selfV', 'k', 'v'].map((name) => port(11, name)),
    port(11, 'offset', types.integer),
    ...['logits', 'outK', 'outV'].map((name) => port(12, name)),
  ]);
  const lines = pieces.map((piece, token) => `${Buffer.from(piece).toString('base64')} ${token}\n`);
  return { encoder, decoder, tokens: Buffer.from(lines.join('')) };
}

/** The model under the names by which the hub offers Whisper's. */
export function whisperFiles(size: string, pieces: readonly string[]) {
  const { encoder, decoder, tokens } = writeTinyWhisper(pieces);
  return new Map([
    [`${size}-encoder.int8.onnx`, { content: encoder }],
    [`${size}-decoder.int8.onnx`, { content: decoder }],
    [`${size}-tokens.txt`, { content: tokens }],
  ]);
}
