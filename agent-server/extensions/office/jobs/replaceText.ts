import {
  encodeOfficeDocument,
  loadOfficeDocument,
} from '../../../../shared/office/edit/officeDocument.ts';
import { writable } from './writable.ts';

interface Replacement {
  before: string;
  after: string;
  replace_all?: boolean | undefined;
}

/** Changes `texts`, and answers in how many places. */
function replaceIn(
  texts: Map<string, string>,
  { before, after, replace_all }: Replacement,
): number {
  let count = 0;
  for (const [id, text] of texts) {
    const pieces = text.split(before);
    count += pieces.length - 1;
    texts.set(id, pieces.join(writable(after).replace(/\r\n?/g, '\n')));
  }
  const quoted = JSON.stringify(before);
  if (count === 0) {
    throw new Error(
      `${quoted} does not occur. Take a shorter piece, without line ends, tabs, list numbers, ` +
        'note marks such as [注1], or the ~~ round struck-out text.',
    );
  }
  if (count > 1 && !replace_all) {
    throw new Error(`${quoted} occurs ${count} times; add more of it, or set replace_all.`);
  }
  return count;
}

/** Each replacement sees the text that those before it left. */
export async function replaceText(
  bytes: Uint8Array,
  kind: 'docx' | 'pptx',
  replacements: readonly Replacement[],
) {
  const fields = (await loadOfficeDocument(bytes, kind)).pages.flatMap((page) => page.fields);
  const texts = new Map(fields.map(({ id, value }) => [id, value]));
  let count = 0;
  for (const replacement of replacements) count += replaceIn(texts, replacement);
  for (const { id, value } of fields) if (texts.get(id) === value) texts.delete(id);
  const detail = count === 1 ? '1 place' : `${count} places`;
  return { bytes: await encodeOfficeDocument(bytes, kind, texts), detail };
}
