import { openEditablePackage } from '../../../../shared/office/edit/editablePackage.ts';
import type { Replacement } from '../../../../shared/office/edit/lines/lineEditor.ts';
import { replaceTexts } from '../../../../shared/office/edit/lines/replaceText.ts';
import { writable } from './writable.ts';

export async function replaceText(
  bytes: Uint8Array,
  kind: 'docx' | 'pptx',
  replacements: readonly Replacement[],
  slide?: number,
) {
  const file = await openEditablePackage(bytes);
  const detail = await replaceTexts(file, kind, writable(replacements), slide);
  return {
    bytes: await file.zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }),
    detail,
  };
}
