import { useEffect, useEffectEvent, useState } from 'react';
import type { PreviewMediaResult } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { isMediaPath, isMissingFileError, splitUnderRoot } from '../../agent/paths.ts';
import { hasCaretInFile } from '../keepFocus.ts';
import type { WorkspaceTab } from './workspaceTabs.ts';

/** Empty while it loads. */
export interface TabContent {
  readonly file?: File | undefined;
  /** Each text that came from the disk has another one; what is saved here keeps it. */
  readonly version?: number | undefined;
  /** When the file was read or saved, in milliseconds. */
  readonly readAt?: number | undefined;
  /** Sound and video are streamed, never read as a whole. */
  readonly media?: PreviewMediaResult;
  readonly error?: string;
  readonly isMissing?: boolean;
}

/** The core's refusals, by what their text holds. */
const refusals = [
  ['本地 Office', '旧版 Office 格式请在文件夹中打开，或另存为 DOCX、PPTX、XLSX 后预览。'],
  ['16 MB', '文件超过 16 MB，请在本地打开。'],
] as const;

function describeFailure(error: unknown): TabContent {
  if (isMissingFileError(error)) return { error: '该文件已被移动或删除。', isMissing: true };
  const known = refusals.find(([sign]) => String(error).includes(sign));
  return {
    error: known?.[1] ?? '无法读取该文件。请检查文件是否存在，或重新选择项目目录授权访问。',
  };
}

let versions = 0;

async function loadContent(folder: string, path: string): Promise<TabContent> {
  const place = splitUnderRoot(folder, path);
  if (!place) return { error: '该文件位于当前项目外，请选择文件所在目录。' };
  if (isMediaPath(path))
    return { media: await desktopBridge.previewMedia(folder, place.parts, place.name) };
  const readAt = Date.now();
  const { bytes, name, type } = await desktopBridge.composerRead(folder, place.parts, place.name);
  versions += 1;
  const file = new File([bytes as Uint8Array<ArrayBuffer>], name, { type });
  return { file, version: versions, readAt };
}

async function release({ media }: TabContent): Promise<void> {
  if (media) await desktopBridge.releasePreviewMedia(media.url).catch(() => undefined);
}

/** One reading of a tab's file; a new record reads it again. */
export interface Reading {
  readonly tab: WorkspaceTab;
  readonly folder: string;
  /** The user has given up what the tab shows. */
  readonly isFresh?: boolean;
}

/** Whether a text or document has been changed, removed or put back since it was read. */
export async function isOutdated(
  { tab, folder }: Reading,
  { file, readAt, isMissing = false }: TabContent,
): Promise<boolean> {
  const place = splitUnderRoot(folder, tab.path);
  if (!place || tab.file || !(file || isMissing)) return false;
  try {
    return (await desktopBridge.previewSize(folder, place.parts, place.name, readAt)) !== null;
  } catch (error) {
    return !isMissing && isMissingFileError(error);
  }
}

async function holdsTheSame(before: File, after: File): Promise<boolean> {
  if (before.size !== after.size) return false;
  const [old, current] = await Promise.all([before.bytes(), after.bytes()]);
  return old.every((byte, index) => byte === current[index]);
}

/**
 * The content, and the function that replaces its file with the one that was saved. A file that is
 * read again stays as it is on the screen unless it has changed, and while it is `locked`.
 */
export function useTabContent(
  reading: Reading,
  locked: boolean,
): [TabContent, (saved: File) => void] {
  const [last, setLast] = useState<{ reading: Reading; content: TabContent }>();
  const isSameFile =
    last?.reading.tab.path === reading.tab.path && last.reading.folder === reading.folder;
  const shown = isSameFile && !reading.isFresh && last.content.file ? last.content : undefined;
  const isAsShown = useEffectEvent(
    async ({ file }: TabContent) => !!shown?.file && !!file && holdsTheSame(shown.file, file),
  );
  const show = useEffectEvent((content: TabContent, isSame: boolean) => {
    const isInUse = locked || hasCaretInFile();
    const kept = isSame ? { ...shown, readAt: content.readAt } : isInUse && shown;
    setLast({ reading, content: kept || content });
  });
  useEffect(() => {
    if (reading.tab.file) return;
    let isWanted = true;
    const loading = loadContent(reading.folder, reading.tab.path).catch(describeFailure);
    void loading.then(async (loaded) => {
      const isSame = await isAsShown(loaded);
      // The user may have begun to type meanwhile.
      if (isWanted) show(loaded, isSame);
    });
    return () => {
      isWanted = false;
      void loading.then(release);
    };
  }, [reading]);
  const content = last?.reading === reading ? last.content : (shown ?? { file: reading.tab.file });
  const keepSaved = (file: File) =>
    setLast((now) => {
      const isGivenUp = now?.reading.isFresh && now.reading !== reading;
      const content = { file, version: now?.content.version, readAt: Date.now() };
      return isGivenUp ? now : { reading, content };
    });
  return [content, keepSaved];
}
