import { MAX_DOCUMENT_BYTES } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import {
  isMissingFileError,
  pathKey,
  sanitizeOutputPath,
  splitUnderRoot,
} from '../../agent/paths.ts';
import { fileKindLabel } from '../../shell/files/fileKinds.ts';
import type { GeneratedImage } from '../messages/generatedImages.ts';

const OFFICE = /\.(?:docx?|pptx?|xlsx?|pdf)$/i;
const OPENED_BY_ITSELF = /\.(?:docx|pptx|xlsx|pdf|md|markdown|txt|csv|tsv|html?)$/i;
const MAX_OPENED = 12;

export interface ProjectPaths {
  readonly root: string;
  readonly paths: readonly string[];
  /** The turn only names these paths: they are its work when they have changed since `start`. */
  readonly named: ReadonlySet<string>;
  readonly start?: number | undefined;
}

/**
 * The size of a file; null for one that is gone or has not changed since `changedSince`, nothing
 * for one that the window cannot ask about.
 */
export async function measureFile(
  root: string,
  path: string,
  changedSince?: number,
): Promise<number | null | undefined> {
  const place = splitUnderRoot(root, path);
  try {
    return place && (await desktopBridge.previewSize(root, place.parts, place.name, changedSince));
  } catch (error) {
    return isMissingFileError(error) ? null : undefined;
  }
}

export async function measureFiles({ root, paths, named, start }: ProjectPaths) {
  const measured = paths.map(async (path) => {
    return [path, await measureFile(root, path, named.has(path) ? start : undefined)] as const;
  });
  return new Map(await Promise.all(measured));
}

/** The last picture of a file among those that the chat holds. */
export function findHeldImage(images: readonly GeneratedImage[], root: string, path: string) {
  const key = pathKey(root, path);
  return images.findLast(
    ({ filePath }) => filePath && pathKey(root, sanitizeOutputPath(filePath)) === key,
  );
}

/** Keeps the first file, and the first office document of each other kind. */
export function collapseFiles(paths: readonly string[]): string[] {
  const offered = paths.filter((path, index) => index === 0 || OFFICE.test(path));
  const kinds = offered.map(fileKindLabel);
  return offered.filter((path, index) => kinds.indexOf(fileKindLabel(path)) === index);
}

/** The documents in the order of opening: the first comes last, and so is the one in front. */
export async function findDocumentsToOpen(candidates: ProjectPaths): Promise<string[]> {
  const documents = candidates.paths.filter((path) => OPENED_BY_ITSELF.test(path));
  const paths = documents.slice(-MAX_OPENED);
  const sizes = await measureFiles({ ...candidates, paths });
  return paths.toReversed().filter((path) => {
    const size = sizes.get(path) ?? 0;
    return size > 0 && size <= MAX_DOCUMENT_BYTES;
  });
}
