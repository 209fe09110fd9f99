import { anyMap } from '../../../agent/records/zod.ts';

/** Where the blocks of a document keep their parts, in reading order. */
const parts = [
  'body',
  'blocks',
  'children',
  'text',
  'content',
  'elements',
  'text_run',
  'paragraph',
];

/** The text of a document as WeCom answers it, one line for each part; empty when it has none. */
export function flattenWeComDocument(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(flattenWeComDocument).filter(Boolean).join('\n');
  const { data: fields = {} } = anyMap.safeParse(value);
  const whole = [fields['markdown'], fields['content'], fields['text']];
  const text = whole.find((field) => typeof field === 'string');
  return text ?? flattenWeComDocument(parts.map((part) => fields[part]).filter(Boolean));
}
