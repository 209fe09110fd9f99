/** Sound and video play from addresses that tell nothing of the file, a range of bytes at a time. */
import { randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import type { PreviewMediaResult } from '../../../shared/files.ts';
import { assertMediaName, openChecked, resolveFile, type FileAddress } from './projectFiles.ts';

/**
 * Holds addresses, not open files; an entry stays until releaseMediaPreview removes it.
 */
const targets = new Map<string, FileAddress>();

export async function createMediaPreview(address: FileAddress): Promise<PreviewMediaResult> {
  assertMediaName(address.name);
  const { size } = await resolveFile(address);
  const url = `ov-media://preview/${randomUUID()}`;
  targets.set(url, address);
  return { size, url };
}

/** Without `url` all previews of the window go. */
export function releaseMediaPreview(windowId: number, url?: string): void {
  for (const [known, target] of targets) {
    if (target.windowId === windowId && (!url || url === known)) targets.delete(known);
  }
}

/** Both ends count. Answers nothing for a range that cannot be served. */
function parseRange(header: string, size: number): { start: number; end: number } | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!first && !last) return undefined;
  // With a size of 1000, `bytes=-200` gives 800 to 999 and `bytes=900-5000` is cut to 900 to 999.
  // `bytes=1000-` starts behind the end 999 and gives nothing, as does a list of several ranges,
  // which the pattern does not match.
  const start = first ? Number(first) : Math.max(size - Number(last), 0);
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start <= end ? { start, end } : undefined;
}

export async function serveMedia(request: Request): Promise<Response> {
  const { method, signal } = request;
  const target = ['GET', 'HEAD'].includes(method) ? targets.get(request.url) : undefined;
  // Each request opens the file anew, so a grant that ended or a file that is gone gives 404, just
  // like an unknown address.
  const opened = target && (await openChecked(target, 'media').catch(() => undefined));
  if (!opened) return new Response(null, { status: 404 });

  const { file, type, size } = opened;
  const headers = new Headers({
    'Content-Type': type,
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  });
  const asked = request.headers.get('Range');
  const range = asked === null ? { start: 0, end: size - 1 } : parseRange(asked, size);
  const status = asked === null ? 200 : range ? 206 : 416;
  if (asked !== null) {
    headers.set('Content-Range', `bytes ${range ? `${range.start}-${range.end}` : '*'}/${size}`);
  }
  if (range) headers.set('Content-Length', String(range.end - range.start + 1));
  // No body follows here, so the file must be closed by hand. An empty file asked for whole has
  // the range 0 to -1: its length comes out as 0, but no stream could be opened with that end.
  if (!range || method === 'HEAD' || size === 0) {
    await file.close();
    return new Response(null, { status, headers });
  }
  // The stream closes the file, however it ends.
  const body = Readable.toWeb(file.createReadStream({ ...range, signal }));
  return new Response(body as ReadableStream<Uint8Array>, { status, headers });
}
