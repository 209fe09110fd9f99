import type { EditPage } from '../../../shared/office/edit/editPage.ts';
import {
  encodeOfficeDocument,
  loadOfficeDocument,
} from '../../../shared/office/edit/officeDocument.ts';
import { openOfficePackage } from '../../../shared/office/preview/officePreview.ts';
import type { OfficeMessage, OfficeTask } from './officeWork.ts';

/** The window stands still while it takes a message in, and a sheet may have 300,000 cells. */
const FIELDS_PER_MESSAGE = 5_000;

const tell = (message: OfficeMessage) => postMessage(message);

function sendFieldsAhead(page: EditPage, index: number): EditPage {
  for (let at = 0; at < page.fields.length; at += FIELDS_PER_MESSAGE) {
    tell({ page: index, fields: page.fields.slice(at, at + FIELDS_PER_MESSAGE) });
  }
  return { ...page, fields: [] };
}

async function work(task: OfficeTask): Promise<unknown> {
  const { bytes, kind } = task;
  if (task.name === 'preview') return openOfficePackage(bytes, kind);
  if (task.name === 'encode') return encodeOfficeDocument(bytes, kind, task.edits);
  return (await loadOfficeDocument(bytes, kind)).pages.map(sendFieldsAhead);
}

addEventListener('message', ({ data }: MessageEvent<OfficeTask>) => {
  work(data).then(
    (result) => tell({ result }),
    (error: unknown) => tell({ error: error instanceof Error ? error.message : '' }),
  );
});
