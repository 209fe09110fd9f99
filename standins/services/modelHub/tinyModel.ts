/** Writes a model file small enough for every test, which the real engine loads and runs. */

/** What the model needs to know of a conversation's form: a template in Jinja. */
const template = `{%- if tools %}{{- '<|im_start|>system\\n<tools>' }}{%- for t in tools %}{{- t | tojson }}{%- endfor %}{{- '</tools><|im_end|>\\n' }}{%- endif %}
{%- for m in messages %}{{- '<|im_start|>' + m.role + '\\n' }}
{%- if m.reasoning_content %}{{- '<think>' + m.reasoning_content + '</think>' }}{%- endif %}
{%- if m.content %}{{- m.content }}{%- endif %}
{%- for c in m.tool_calls or [] %}{{- '<tool_call>{"name": "' + c.function.name + '", "arguments": ' + (c.function.arguments | tojson) + '}</tool_call>' }}{%- endfor %}
{{- '<|im_end|>\\n' }}{%- endfor %}
{%- if add_generation_prompt %}{{- '<|im_start|>assistant\\n' }}{%- endif %}`;

const END = '<|im_end|>';
/** The length of a token's vector: it has room for 31 cues and pieces, and as many rows. */
const WIDTH = 64;
const LAST = WIDTH - 1;
const ROWS_FROM = 32;
const ALIGNMENT = 32;
const CONTEXT = 131_072;

const kinds = { u16: 2, u32: 4, i32: 5, f32: 6, flag: 7, text: 8, list: 9 } as const;
const tokenKinds = { plain: 1, unknown: 2, control: 3, defined: 4, byte: 6 } as const;

const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer);
const u64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer);
const f32 = (value: number) => Buffer.from(Float32Array.of(value).buffer);
const text = (value: string) => Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)]);
const count = (value: number) => Buffer.concat([u32(kinds.u32), u32(value)]);
const short = (value: number) =>
  Buffer.concat([u32(kinds.u16), Buffer.from(Uint16Array.of(value).buffer)]);
const real = (value: number) => Buffer.concat([u32(kinds.f32), f32(value)]);
const words = (value: string) => Buffer.concat([u32(kinds.text), text(value)]);

function list<Item>(kind: number, items: readonly Item[], write: (item: Item) => Buffer): Buffer {
  return Buffer.concat([u32(kinds.list), u32(kind), u64(items.length), ...items.map(write)]);
}

function aligned(bytes: Buffer): Buffer {
  const rest = (ALIGNMENT - (bytes.length % ALIGNMENT)) % ALIGNMENT;
  return Buffer.concat([bytes, Buffer.alloc(rest)]);
}

/** A cue, and the pieces of the answer to it. The first row needs no cue. */
export type AnswerRow = readonly [cue: string, ...pieces: string[]];

/**
 * A llama of one layer whose weights are set by hand. The last row whose cue stands anywhere in the
 * prompt wins. Each piece is one token and always has the same successor. `common` are texts that
 * prompts are full of: each becomes one token, all others cost a token for every byte. As many files
 * as are wanted share the weights, as those of large models do.
 */
export function writeTinyModel(
  rows: readonly AnswerRow[],
  common: readonly string[],
  fileCount = 1,
): Buffer[] {
  const known = [...new Set(rows.flat())].filter(Boolean);
  const bytes = Array.from({ length: 256 }, (_, byte) => {
    return `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`;
  });
  const others = common.filter((word) => !known.includes(word));
  const tokens = ['<unk>', '<s>', END, '▁', ...bytes, ...known, ...others];
  const { unknown, control, plain, byte, defined } = tokenKinds;
  const tokenTypes = [
    unknown,
    control,
    control,
    plain,
    ...bytes.map(() => byte),
    ...[...known, ...others].map(() => defined),
  ];

  /** Where a token stands in the vectors; those that mean nothing share the first place. */
  const placeOf = (token: string) => known.indexOf(token) + 1;
  const matrix = (height: number) => new Float32Array(height * WIDTH);
  const embeddings = matrix(tokens.length);
  const output = matrix(tokens.length);
  const [query, key, value, mixed] = [matrix(WIDTH), matrix(WIDTH), matrix(WIDTH), matrix(WIDTH)];
  const nothing = matrix(WIDTH);
  tokens.forEach((token, index) => (embeddings[index * WIDTH + placeOf(token)] = 1));
  query.fill(1, LAST * WIDTH);
  rows.forEach(([cue, ...pieces], row) => {
    pieces.forEach((piece, index) => {
      // An answer whose last piece came before goes round for ever.
      const next = pieces[pieces.indexOf(piece) + 1] ?? END;
      if (pieces.indexOf(piece) === index) {
        output[tokens.indexOf(next) * WIDTH + placeOf(piece)] = 15;
      }
    });
    const first = tokens.indexOf(pieces[0] ?? END) * WIDTH;
    if (row === 0) {
      output[first] = 5;
      return;
    }
    key[LAST * WIDTH + placeOf(cue)] = 3 * row;
    value[(ROWS_FROM + row) * WIDTH + placeOf(cue)] = 1 / 8;
    mixed[(ROWS_FROM + row) * (WIDTH + 1)] = 1;
    output[first + ROWS_FROM + row] = 10;
  });

  const ones = new Float32Array(WIDTH).fill(1);
  const tensors: Tensor[] = [
    ['token_embd', embeddings],
    ['output', output],
    ['output_norm', ones],
    ['blk.0.attn_norm', ones],
    ['blk.0.attn_q', query],
    ['blk.0.attn_k', key],
    ['blk.0.attn_v', value],
    ['blk.0.attn_output', mixed],
    ['blk.0.ffn_norm', ones],
    ['blk.0.ffn_gate', nothing],
    ['blk.0.ffn_up', nothing],
    ['blk.0.ffn_down', nothing],
  ];
  const facts: Facts = {
    'general.architecture': words('llama'),
    'llama.context_length': count(CONTEXT),
    'llama.embedding_length': count(WIDTH),
    'llama.block_count': count(1),
    'llama.feed_forward_length': count(WIDTH),
    'llama.attention.head_count': count(1),
    // The place of a word must not matter.
    'llama.rope.freq_base': real(1e30),
    'llama.attention.layer_norm_rms_epsilon': real(1e-6),
    'tokenizer.ggml.model': words('llama'),
    'tokenizer.ggml.tokens': list(kinds.text, tokens, text),
    'tokenizer.ggml.token_type': list(kinds.i32, tokenTypes, u32),
    'tokenizer.ggml.scores': list(kinds.f32, tokens, () => f32(0)),
    'tokenizer.ggml.bos_token_id': count(1),
    'tokenizer.ggml.eos_token_id': count(2),
    'tokenizer.ggml.add_space_prefix': Buffer.concat([u32(kinds.flag), Buffer.of(0)]),
    'tokenizer.chat_template': words(template),
  };
  if (fileCount === 1) return [writeFile(facts, tensors)];
  const share = Math.ceil(tensors.length / fileCount);
  return Array.from({ length: fileCount }, (_, index) => {
    const split: Facts = {
      'split.no': short(index),
      'split.count': short(fileCount),
      'split.tensors.count': Buffer.concat([u32(kinds.i32), u32(tensors.length)]),
    };
    const own = tensors.slice(index * share, (index + 1) * share);
    return writeFile(index === 0 ? { ...facts, ...split } : split, own);
  });
}

type Tensor = [name: string, data: Float32Array];
type Facts = Record<string, Buffer>;

function writeFile(facts: Facts, tensors: readonly Tensor[]): Buffer {
  const entries = Object.entries(facts);
  let offset = 0;
  const places = tensors.map(([name, data]) => {
    const sizes = data.length === WIDTH ? [WIDTH] : [WIDTH, data.length / WIDTH];
    const place = [
      text(`${name}.weight`),
      u32(sizes.length),
      ...sizes.map(u64),
      u32(0),
      u64(offset),
    ];
    offset += data.byteLength;
    return Buffer.concat(place);
  });
  const head = Buffer.concat([
    Buffer.from('GGUF'),
    u32(3),
    u64(tensors.length),
    u64(entries.length),
    ...entries.flatMap(([name, fact]) => [text(name), fact]),
    ...places,
  ]);
  return Buffer.concat([aligned(head), ...tensors.map(([, data]) => Buffer.from(data.buffer))]);
}
