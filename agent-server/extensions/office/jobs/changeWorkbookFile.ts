import {
  changeWorkbook,
  type WorkbookChange,
} from '../../../../shared/office/edit/changeWorkbook.ts';
import { openEditablePackage } from '../../../../shared/office/edit/editablePackage.ts';
import { writable } from './writable.ts';

export async function changeWorkbookFile(
  bytes: Uint8Array,
  sheet: string | undefined,
  change: WorkbookChange,
) {
  const file = await openEditablePackage(bytes);
  const answer = await changeWorkbook(file, sheet, writable(change));
  return {
    ...answer,
    bytes: await file.zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' }),
  };
}
