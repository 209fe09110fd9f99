import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { appConfig } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import {
  findLocalPaths,
  isExtractableDocument,
  isImageFile,
  isVideoFile,
  localPathOf,
  maxComposerMediaFiles,
  noteLocalPath,
} from '../../shell/files/attachmentFiles.ts';
import { decodeTextAttachment } from '../reading/documentText.ts';
import { downscaleImageDataUrl } from '../reading/imageScaling.ts';
import type { MessageAttachment } from '../sending/messageAssembly.ts';
import { keepForAccount } from '../sending/scopedMemory.ts';
import { validateVideoFile } from '../video/videoFiles.ts';

export interface DroppedFile extends MessageAttachment {
  readonly id: string;
}

type Outcome = Partial<
  Pick<DroppedFile, 'path' | 'isImage' | 'isVideo' | 'dataUrl' | 'documentText' | 'error'>
>;
/** Answers nothing for a file that can neither be read here nor found by the agent. */
type Reader = (file: File, signal: AbortSignal) => Promise<Outcome | undefined>;

const LARGEST_KEPT_FILE = 32 * 1024 * 1024;
const MOST_KEPT_SOURCES = 20;
const SAVE_PAUSE_MS = 1_000;
const MOST_STEPS = 20;
const READING_FAILED = '文件读取失败';

/** Where the agent can open the file; empty also for an agent on another computer. */
function pathForAgent(file: File): string {
  if (appConfig.get('NIMBREL_EXTERNAL_BACKEND')) return '';
  try {
    return localPathOf(file);
  } catch {
    return '';
  }
}

/** The agent has more tools than the window: what is no use here goes to it by its path. */
function sendPath(file: File, problem: string): Outcome {
  const path = pathForAgent(file);
  return path ? { path, isImage: false, isVideo: false } : { error: problem };
}

/** Hands over a file that could not be read, unless it is gone by now or a folder. */
async function leaveToAgent(file: File, problem: string, missing: string): Promise<Outcome> {
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch {
    return { error: missing };
  }
  return sendPath(file, problem);
}

async function readImage(file: File): Promise<Outcome> {
  try {
    return { dataUrl: await downscaleImageDataUrl(file), path: pathForAgent(file) };
  } catch {
    return leaveToAgent(file, 'Failed to compress image', 'Failed to load image');
  }
}

async function readText(file: File, signal: AbortSignal): Promise<Outcome> {
  try {
    const documentText = await decodeTextAttachment(file, signal);
    // With its path the agent can also change the file.
    return { documentText, path: pathForAgent(file) };
  } catch (error) {
    return leaveToAgent(file, getErrorMessage(error, READING_FAILED), READING_FAILED);
  }
}

async function readOther(file: File, signal: AbortSignal): Promise<Outcome | undefined> {
  if (isExtractableDocument(file.name)) return readText(file, signal);
  try {
    const path = localPathOf(file);
    if (path) return { path };
    showErrorToast({ title: '无法读取文件路径，请从本机选择文件', msg: file.name });
    return undefined;
  } catch (reason) {
    return { error: `Failed to get file path: ${getErrorMessage(reason, 'Unknown error')}` };
  }
}

function checkVideo(file: File): Outcome {
  try {
    validateVideoFile(file);
    return {};
  } catch (error) {
    return sendPath(file, getErrorMessage(error, '视频不可用'));
  }
}

function toDroppedFile(source: File): DroppedFile {
  const isImage = isImageFile(source);
  const isVideo = !isImage && isVideoFile(source);
  const entry = { id: crypto.randomUUID(), name: source.name, path: '', isImage, isVideo, source };
  if (isVideo) return { ...entry, isLoading: false, ...checkVideo(source) };
  return { ...entry, isLoading: true };
}

/**
 * What outlives the page. Only a video and a file that is still being read are needed again: storing
 * one copies it, and large or many ones would fill the disk.
 */
function toKept(files: readonly DroppedFile[]): readonly DroppedFile[] {
  let places = MOST_KEPT_SOURCES;
  return files.map((file) => {
    if (file.error || !(file.isLoading || file.isVideo)) return { ...file, source: undefined };
    // The size comes last: to ask for that of a dropped file is to ask the disk.
    if (file.source && places-- > 0 && file.source.size <= LARGEST_KEPT_FILE) {
      return file.isLoading ? { ...file, path: pathForAgent(file.source) } : file;
    }
    return { ...file, source: undefined, isLoading: false, error: READING_FAILED };
  });
}

/** The files attached in one place; they outlive its composer. */
export class FileIntake {
  readonly files: Store<readonly DroppedFile[]> = createStore<readonly DroppedFile[]>([]);
  #wanted = new AbortController();
  /** What has been read and is not shown yet. */
  readonly #outcomes = new Map<string, Outcome | undefined>();

  /** Resolves when the texts of all documents are there; pictures may still be made smaller. */
  async add(files: readonly File[]): Promise<void> {
    if (this.#hasTooManyMedia(files)) {
      const msg = `每条消息最多附加 ${maxComposerMediaFiles} 个图片或视频文件。`;
      showErrorToast({ title: '附件数量超限', msg });
      return;
    }
    const { signal } = this.#wanted;
    const entries = files.map(toDroppedFile);
    const pictures = entries.filter(({ isImage }) => isImage);
    const others = entries.filter(({ isImage }) => !isImage);
    // This begins before the files are stored, which needs the paths of the first ones.
    const finding = findLocalPaths(
      others.flatMap(({ source, isLoading }) => (source && isLoading ? [source] : [])),
    );
    this.files.set([...this.files.get(), ...entries]);
    // What a frame has drawn meanwhile could be lost while the page is halted.
    await finding;
    if (signal.aborted) return;
    void this.#read(pictures, readImage, signal);
    await this.#read(others, readOther, signal);
  }

  /** Reads one file after the other: many large ones at once would fill the memory. */
  async #read(entries: readonly DroppedFile[], read: Reader, signal: AbortSignal): Promise<void> {
    for (const { id, source, isLoading } of entries) {
      if (!source || !isLoading) continue;
      const outcome = await read(source, signal);
      if (signal.aborted) return;
      this.#outcomes.set(id, outcome);
      // Many are shown in steps: to draw and save the whole list for each takes longer than to read it.
      if (this.#outcomes.size > entries.length / MOST_STEPS) this.#showOutcomes();
    }
    this.#showOutcomes();
  }

  #hasTooManyMedia(files: readonly File[]): boolean {
    const added = files.filter((file) => isImageFile(file) || isVideoFile(file)).length;
    const present = this.files.get().filter(({ isImage, isVideo }) => isImage || isVideo).length;
    return added > 0 && present + added > maxComposerMediaFiles;
  }

  #showOutcomes(): void {
    if (this.#outcomes.size === 0) return;
    const finished = (file: DroppedFile): readonly DroppedFile[] => {
      if (!this.#outcomes.has(file.id)) return [file];
      const outcome = this.#outcomes.get(file.id);
      return outcome ? [{ ...file, ...outcome, isLoading: false }] : [];
    };
    this.files.set(this.files.get().flatMap(finished));
    this.#outcomes.clear();
  }

  remove(id: string): void {
    this.files.set(this.files.get().filter((file) => file.id !== id));
  }

  /** Takes back what the page had before it was loaded again; unfinished reading starts anew. */
  restore(files: readonly DroppedFile[]): void {
    this.files.set([...files.filter(({ isLoading }) => !isLoading), ...this.files.get()]);
    const unread = files.flatMap(({ isLoading, source, path }) => {
      if (!isLoading || !source) return [];
      if (path) noteLocalPath(source, path);
      return [source];
    });
    void this.add(unread);
  }

  /** Removes all files and ends the reading that is still going on. */
  clear(): void {
    this.#wanted.abort();
    this.#wanted = new AbortController();
    this.#outcomes.clear();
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
  const list = {
    get: () => toKept(intake.files.get()),
    subscribe: intake.files.subscribe,
    clear: () => intake.clear(),
    restore: (files: readonly DroppedFile[]) => intake.restore(files),
  };
  keepForAccount(name, 'files', list, SAVE_PAUSE_MS);
  return intake;
}

if (typeof window !== 'undefined') {
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => intakes.get(sessionId)?.clear());
}
