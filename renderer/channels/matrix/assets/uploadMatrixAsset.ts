/*
 * Uploads one file: upload_start gives a key and a plan of parts, the bridge sends the parts in
 * turn, and upload_finish closes the upload. The plan must cover the file exactly, and a mismatch
 * or a failed part throws before upload_finish is reached. The key of a cover is passed in again
 * as coverKey when its video is uploaded.
 */
import { coreErrorText, desktopBridge } from '../../../agent/bridge.ts';
import type { MatrixWorkspace } from '../matrixWorkspace.ts';

const LARGEST_FILE_BYTES = 500 * 1024 * 1024;
const LARGEST_PART_BYTES = 10 * 1024 * 1024;

export interface UploadProgress {
  readonly isCover: boolean;
  /** The part that is being sent, from 1. */
  readonly part: number;
  readonly parts: number;
}

interface UploadOptions {
  /** A video's picture. */
  cover?: boolean;
  /** The key of the cover that belongs to the video. */
  coverKey?: string | undefined;
}

/**
 * Goes by the type the File reports and does not read the bytes. Exactly 500 MiB still passes, an
 * empty file does not.
 */
function checkFile({ size, type }: File, cover: boolean): void {
  const isVideo = type.startsWith('video/');
  const isUsable = cover ? type.startsWith('image/') : isVideo || type.startsWith('image/');
  if (isUsable && size > 0 && size <= LARGEST_FILE_BYTES) return;
  throw new Error('请选择不超过 500 MiB 的有效图片或视频。');
}

/** Sends the file part by part, holding only one of them, and answers its key in the storage. */
export async function uploadMatrixAsset(
  file: File,
  provider: MatrixWorkspace['provider'],
  onProgress: (progress: UploadProgress) => void,
  { cover = false, coverKey }: UploadOptions = {},
): Promise<string> {
  checkFile(file, cover);
  const { key, uploadId, parts } = await provider('upload_start', {
    type: cover || file.type.startsWith('video/') ? 2 : 1,
    fileName: file.name,
    fileSize: file.size,
    contentType: file.type,
    cover,
  });
  let offset = 0;
  for (const [index, part] of parts.entries()) {
    const length = Number(part.contentLength);
    // Checked just before each part goes out, so earlier parts may already be sent when a later
    // one is refused. A length that is no number becomes NaN and fails isSafeInteger.
    const isExpected =
      part.partNumber === index + 1 &&
      Number.isSafeInteger(length) &&
      length >= 1 &&
      length <= LARGEST_PART_BYTES &&
      offset + length <= file.size;
    if (!isExpected) throw new Error('上传分片不匹配');
    onProgress({ isCover: cover, part: index + 1, parts: parts.length });
    // A rejected call is given the shape of an answer with an error, so one test handles both.
    const { error } = await desktopBridge
      .orvaneMatrixPart(part, file.slice(offset, offset + length))
      .catch((failure: unknown) => ({ error: coreErrorText(failure) }));
    if (error) throw new Error(error);
    offset += length;
  }
  // Refuses a plan that ends too early, and an empty one as well, since size is above 0 here.
  if (offset !== file.size) throw new Error('分片数量不完整');
  await provider('upload_finish', { key, uploadId, ...(coverKey && { coverKey }) });
  return key;
}
