/** Office files are read and written in a worker, which ends with its task and frees what it took. */
import type {
  EditField,
  EditPage,
  Edits,
  OfficeKind,
} from '../../../shared/office/edit/editPage.ts';
import type { DocumentPreviewModel } from '../../../shared/office/preview/previewModel.ts';
import { withWorker } from '../../lib/workerLife.ts';

interface OfficeFile {
  readonly kind: OfficeKind;
  readonly bytes: Uint8Array;
}

export type OfficeTask = OfficeFile &
  ({ readonly name: 'preview' | 'pages' } | { readonly name: 'encode'; readonly edits: Edits });

interface FieldsMessage {
  readonly page: number;
  readonly fields: readonly EditField[];
}

export type OfficeMessage =
  | FieldsMessage
  | { readonly result: unknown }
  | { readonly error: string };

function runTask<Result>(
  task: OfficeTask,
  { signal, onFields }: { signal?: AbortSignal; onFields?: (message: FieldsMessage) => void } = {},
): Promise<Result> {
  const worker = new Worker(new URL('office.worker.ts', import.meta.url), { type: 'module' });
  const ask = () =>
    new Promise<Result>((resolve, reject) => {
      worker.addEventListener('message', ({ data }: MessageEvent<OfficeMessage>) => {
        if ('error' in data) reject(new Error(data.error));
        else if ('result' in data) resolve(data.result as Result);
        else onFields?.(data);
      });
      worker.postMessage(task);
    });
  return withWorker(worker, ask, signal);
}

export function readOfficePreview(file: OfficeFile, signal: AbortSignal) {
  return runTask<DocumentPreviewModel>({ ...file, name: 'preview' }, { signal });
}

export async function readEditPages(file: OfficeFile): Promise<EditPage[]> {
  const lists: EditField[][] = [];
  const pages = await runTask<EditPage[]>(
    { ...file, name: 'pages' },
    { onFields: ({ page, fields }) => (lists[page] ??= []).push(...fields) },
  );
  return pages.map((page, index) => ({ ...page, fields: lists[index] ?? [] }));
}

export function writeOfficeFile(file: OfficeFile, edits: Edits) {
  return runTask<Uint8Array<ArrayBuffer>>({ ...file, name: 'encode', edits });
}
