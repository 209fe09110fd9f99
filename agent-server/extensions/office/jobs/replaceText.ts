import { openEditablePackage } from '../../../../shared/office/edit/editablePackage.ts';
import type { EditField } from '../../../../shared/office/edit/editPage.ts';
import { cutAtBold } from '../../../../shared/office/edit/lines/boldText.ts';
import { becomesOther, withoutMarks } from '../../../../shared/office/edit/lines/lineForm.ts';
import { copySlide, showsChart } from '../../../../shared/office/edit/lines/slideCopy.ts';
import {
  LineEditor,
  manyPlaces,
  type Replacement,
} from '../../../../shared/office/edit/lines/replaceLines.ts';
import { editTexts, PAGE_EDGE } from '../../../../shared/office/edit/officeDocument.ts';
import type { OfficePackage } from '../../../../shared/office/officePackage.ts';
import { writable } from './writable.ts';

type Kind = 'docx' | 'pptx';

/** Texts within paragraphs, where all that is formatted stays so. */
class TextEditor {
  readonly #fields: readonly EditField[];
  readonly #texts: Map<string, string>;

  constructor(fields: readonly EditField[]) {
    this.#fields = fields;
    this.#texts = new Map(fields.map(({ id, value }) => [id, value]));
  }

  /** Headers and footers count where all places are meant, or where no other has the piece. */
  #find({ before, replace_all }: Replacement): [string, string][] {
    const all = Array.from(this.#texts).filter(([, text]) => text.includes(before));
    const own = all.filter(([id]) => !PAGE_EDGE.test(id));
    return replace_all || own.length === 0 ? all : own;
  }

  count(replacement: Replacement): number {
    const { before } = replacement;
    return this.#find(replacement).reduce(
      (sum, [, text]) => sum + text.split(before).length - 1,
      0,
    );
  }

  replace(replacement: Replacement): number {
    const { before, after, replace_all } = replacement;
    const count = this.count(replacement);
    if (count > 1 && !replace_all) throw manyPlaces(before, count);
    for (const [id, text] of this.#find(replacement)) {
      this.#texts.set(id, text.split(before).join(after));
    }
    return count;
  }

  get edits(): Map<string, string> {
    const changed = this.#fields.filter(({ id, value }) => this.#texts.get(id) !== value);
    return new Map(changed.map(({ id }) => [id, this.#texts.get(id)!]));
  }
}

/** Reads a document anew only where an edit of texts follows one of lines, or the other way round. */
class DocumentEditor {
  #texts: TextEditor | undefined;
  #lines: LineEditor | undefined;
  readonly #file: OfficePackage;
  readonly #kind: Kind;
  /** The one part that may change. */
  readonly #only: string | undefined;

  constructor(file: OfficePackage, kind: Kind, only?: string) {
    this.#file = file;
    this.#kind = kind;
    this.#only = only;
  }

  async texts(): Promise<TextEditor> {
    this.#lines?.write();
    this.#lines = undefined;
    const read = async () => {
      const pages = await editTexts(this.#file, this.#kind);
      const fields = pages.flatMap((page) => page.fields);
      return new TextEditor(
        fields.filter(({ id }) => !this.#only || id.startsWith(`${this.#only}#`)),
      );
    };
    return (this.#texts ??= await read());
  }

  async lines(): Promise<LineEditor> {
    if (this.#texts) await this.write();
    return (this.#lines ??= await LineEditor.open(this.#file, this.#kind, this.#only));
  }

  async write(): Promise<void> {
    const edits = this.#texts?.edits;
    if (edits && edits.size > 0) await editTexts(this.#file, this.#kind, edits);
    this.#texts = undefined;
    this.#lines?.write();
  }
}

async function replace(editor: DocumentEditor, replacement: Replacement): Promise<number> {
  const { before, after } = replacement;
  const isOneLine = !`${before}${after}`.includes('\n');
  const count = isOneLine ? (await editor.texts()).count(replacement) : 0;
  if (count > 1 && !replacement.replace_all) throw manyPlaces(before, count);
  const plain = before.includes('**') ? after : cutAtBold(after).join('');
  const isOther = !after || becomesOther(before, after);
  if (count > 0 && !isOther && after === plain) {
    withoutMarks(after, before);
    return (await editor.texts()).replace(replacement);
  }
  const done = (await editor.lines()).replace(replacement, count > 0 && isOther);
  const rest = count > done ? (await editor.texts()).replace({ ...replacement, after: plain }) : 0;
  if (done + rest > 0) return done + rest;
  throw new Error(
    `${JSON.stringify(before)} does not occur. Copy it from what read_document shows, or take a ` +
      'shorter piece; leave out [Picture], [Slide 2] and the notes that follow the text.',
  );
}

/** Without what reading adds: a line end behind the last line, and the name of a page's edge. */
const tidy = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/(?<=.)\n+$/s, '')
    .replace(/^页[眉脚]：(?=.)/, '');

/** Each replacement sees the text that those before it left. */
export async function replaceText(
  bytes: Uint8Array,
  kind: Kind,
  replacements: readonly Replacement[],
  slide?: number,
) {
  if (slide !== undefined && kind !== 'pptx') {
    throw new Error('Only a presentation has slides. Leave out copy_slide.');
  }
  const file = await openEditablePackage(bytes);
  const copy = slide === undefined ? undefined : await copySlide(file, slide);
  const editor = new DocumentEditor(file, kind, copy);
  let count = 0;
  for (const replacement of writable(replacements)) {
    const [before, after] = [tidy(replacement.before), tidy(replacement.after)];
    // Where nothing else is new, the line end is what was asked for.
    const isCut = before.trim() === after.trim() && !replacement.before.endsWith('\n');
    const end = isCut && replacement.after.endsWith('\n') ? '\n' : '';
    count += await replace(editor, { ...replacement, before, after: after + end });
  }
  await editor.write();
  const places = count === 1 ? '1 place' : `${count} places`;
  const warning =
    copy && (await showsChart(file, copy))
      ? '; the copied chart still shows the old numbers, which can be changed in PowerPoint'
      : '';
  return {
    bytes: await file.zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }),
    detail: places + warning,
  };
}
