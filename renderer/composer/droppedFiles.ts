import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { getErrorMessage } from '../agent/agentErrors.ts';
import { downscaleImageDataUrl } from '../agent/imageScaling.ts';
import { createStore, type Store } from '../shell/store.ts';
import { showErrorToast } from '../shell/toasts.ts';
import {
  isExtractableDocument,
  isImageFile,
  isVideoFile,
  localPathOf,
  maxComposerMediaFiles,
} from './attachmentFiles.ts';
import { decodeTextAttachment } from './documentText.ts';
import type { MessageAttachment } from './messageAssembly.ts';
import { keepAcrossReloads } from './reloadMemory.ts';

/** A file attached to the next message. */
export interface DroppedFile extends MessageAttachment {
  readonly id: string;
  /** Nothing for an entry that could not even be made. */
  readonly source?: File;
}

type Outcome = Pick<DroppedFile, 'dataUrl' | 'documentText' | 'error'>;

async function readImage(file: File): Promise<Outcome> {
  const url = URL.createObjectURL(file);
  try {
    return { dataUrl: await downscaleImageDataUrl(url) };
  } catch {
    return { error: 'Failed to compress image' };
  } finally {
    URL.revokeObjectURL(url);
  }
}

async function readText(file: File, signal: AbortSignal): Promise<Outcome> {
  try {
    return { documentText: await decodeTextAttachment(file, signal) };
  } catch (error) {
    return { error: getErrorMessage(error, '文件读取失败') };
  }
}

const isDocument = (file: File) =>
  !isImageFile(file) && !isVideoFile(file) && isExtractableDocument(file.name);

/** Nothing for a file that can neither be read here nor found by the agent. */
function toDroppedFile(source: File): DroppedFile[] {
  const { name } = source;
  const id = crypto.randomUUID();
  try {
    const isImage = isImageFile(source);
    const isLoading = isImage || isDocument(source);
    const path = isImage ? '' : localPathOf(source);
    if (isLoading || path) return [{ id, source, name, path, isImage, isLoading }];
    showErrorToast({ title: '无法读取文件路径，请从本机选择文件', msg: name });
    return [];
  } catch (reason) {
    const error = `Failed to get file path: ${getErrorMessage(reason, 'Unknown error')}`;
    return [{ id, name, path: '', isImage: false, isLoading: false, error }];
  }
}

/** The files attached in one place; they outlive its composer. */
export class FileIntake {
  readonly files: Store<readonly DroppedFile[]> = createStore<readonly DroppedFile[]>([]);
  #wanted = new AbortController();

  /** Resolves when the texts of all documents are there; pictures may still be made smaller. */
  async add(files: readonly File[]): Promise<void> {
    if (this.#hasTooManyMedia(files)) {
      const msg = `每条消息最多附加 ${maxComposerMediaFiles} 个图片或视频文件。`;
      showErrorToast({ title: '附件数量超限', msg });
      return;
    }
    const { signal } = this.#wanted;
    const entries = files.flatMap(toDroppedFile);
    this.files.set([...this.files.get(), ...entries]);
    const loading = entries.flatMap(({ id, source, isImage, isLoading }) =>
      source && isLoading ? [{ id, source, isImage }] : [],
    );
    for (const { id, source, isImage } of loading) {
      if (isImage) void readImage(source).then((outcome) => this.#finish(id, outcome));
    }
    for (const { id, source, isImage } of loading) {
      if (!isImage && !signal.aborted) this.#finish(id, await readText(source, signal));
    }
  }

  #hasTooManyMedia(files: readonly File[]): boolean {
    const isMedia = (file: File | undefined) => file && (isImageFile(file) || isVideoFile(file));
    const added = files.filter(isMedia).length;
    const present = this.files.get().filter(({ source }) => isMedia(source)).length;
    return added > 0 && present + added > maxComposerMediaFiles;
  }

  #finish(id: string, outcome: Outcome): void {
    const finished = (file: DroppedFile) =>
      file.id === id ? { ...file, ...outcome, isLoading: false } : file;
    this.files.set(this.files.get().map(finished));
  }

  remove(id: string): void {
    this.files.set(this.files.get().filter((file) => file.id !== id));
  }

  /** Takes back what the page had before it was loaded again; unfinished reading starts anew. */
  restore(files: readonly DroppedFile[]): void {
    this.files.set([...files.filter(({ isLoading }) => !isLoading), ...this.files.get()]);
    void this.add(files.flatMap(({ isLoading, source }) => (isLoading && source ? [source] : [])));
  }

  /** Also ends the reading that is still going on. */
  clear(): void {
    this.#wanted.abort();
    this.#wanted = new AbortController();
    this.files.set([]);
  }
}

const intakes = new Map<string, FileIntake>();

/** The files attached in a session, or in another place with a name of its own. */
export function keptFiles(name: string): FileIntake {
  const known = intakes.get(name);
  if (known) return known;
  const intake = new FileIntake();
  intakes.set(name, intake);
  keepAcrossReloads(`files ${name}`, {
    ...intake.files,
    restore: (files: readonly DroppedFile[]) => intake.restore(files),
  });
  return intake;
}

if (typeof window !== 'undefined') {
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => intakes.get(sessionId)?.clear());
}
