/** Plays the storage to which the parts of a planned upload go. Only their sizes are looked at. */
import { randomUUID } from 'node:crypto';
import { type Data, ok, Refusal, type Route, type Service, textOf } from './contract.ts';
import type { Account } from './state.ts';

const PART_BYTES = 10 * 1024 * 1024;
const MOST_PARTS = 50;
/**
 * Milliseconds, so a plan lasts ten minutes from the moment it is made.
 */
const PLAN_LIFE_MS = 600_000;

/**
 * Kept in service.uploads under its upload id, from startUpload until finishUpload deletes it.
 */
export interface Upload {
  accountId: number;
  expiresAt: number;
  type: string;
  /** A video's picture, which is no asset of its own. */
  isCover: boolean;
  parts: { bytes: number; hasArrived: boolean }[];
}

export function startUpload(service: Service, account: Account, payload: Data) {
  const size = Number(payload['fileSize']);
  // A missing or non-numeric size becomes NaN and is refused here too, while a numeric string
  // passes.
  if (!Number.isInteger(size) || size < 1) throw new Refusal(400, '文件大小无效。');
  if (size > MOST_PARTS * PART_BYTES) throw new Refusal(413, '文件过大。');
  const uploadId = randomUUID();
  const expiresAt = service.now() + PLAN_LIFE_MS;
  // 25 MiB give parts of 10, 10 and 5 MiB. An exact multiple such as 20 MiB ends with a full part,
  // never an empty one.
  const parts = Array.from({ length: Math.ceil(size / PART_BYTES) }, (_, index) => {
    return { bytes: Math.min(PART_BYTES, size - index * PART_BYTES), hasArrived: false };
  });
  const type = textOf(payload['contentType']) || 'application/octet-stream';
  const isCover = payload['cover'] === true;
  service.uploads.set(uploadId, { accountId: account.id, expiresAt, type, isCover, parts });
  return {
    key: `demo/${uploadId}`,
    uploadId,
    expiresAt: new Date(expiresAt).toISOString(),
    parts: parts.map(({ bytes }, index) => ({
      uploadUrl: `${service.origin()}/uploads?uploadId=${uploadId}&partNumber=${index + 1}`,
      method: 'PUT',
      partNumber: index + 1,
      contentLength: bytes,
      headers: { 'Content-Length': String(bytes), 'Content-Type': type },
    })),
  };
}

export function finishUpload({ uploads }: Service, account: Account, payload: Data) {
  const uploadId = textOf(payload['uploadId']);
  const upload = uploads.get(uploadId);
  // An unknown id yields undefined, which equals no account id, so it gets the same answer as
  // another account's upload.
  if (upload?.accountId !== account.id) throw new Refusal(404, '没有这次上传。');
  if (upload.parts.some((part) => !part.hasArrived)) throw new Refusal(409, '还有分片未上传。');
  // From here on, finishing again gets the 404 and sending a part gets the 403.
  uploads.delete(uploadId);
  return {};
}

export function uploadRoutes({ uploads, now }: Service): Route[] {
  const answer: Route['answer'] = ({ query, size }) => {
    const upload = uploads.get(query.get('uploadId') ?? '');
    // Part numbers count from 1. A missing one reads as 0 and so looks up index -1, which finds no
    // part and is refused below.
    const part = upload?.parts[Number(query.get('partNumber')) - 1];
    if (!upload || upload.expiresAt <= now() || part?.bytes !== size) {
      throw new Refusal(403, '上传地址已过期，或分片长度不符。');
    }
    part.hasArrived = true;
    return ok({});
  };
  return [{ method: 'PUT', path: /^\/uploads$/, credential: 'none', answer }];
}
