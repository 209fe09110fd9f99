/*
 * Tests the upload against a made-up provider and bridge. planFor answers upload_start with a
 * given plan of parts, and the helper upload puts in a bridge function that records the size of
 * each part. The tests compare the outcome, the parts sent and the operations asked for, which
 * shows how far a refused upload got.
 */
import { bridge } from '../../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { uploadMatrixAsset } from './uploadMatrixAsset.ts';

const MIB = 1024 * 1024;

/** A cloud that plans parts of these sizes. */
function planFor(sizes: readonly number[], numbers = sizes.map((_, index) => index + 1)) {
  const parts = sizes.map((contentLength, index) => ({
    partNumber: numbers[index],
    contentLength,
  }));
  return vi.fn(async (operation: string, _payload: object) =>
    operation === 'upload_start' ? { key: 'key', uploadId: 'upload', parts } : {},
  );
}

const fileOf = (size: number, type = 'video/mp4') =>
  new File([new Uint8Array(size).fill(7, size - 1)], 'clip', { type });

/**
 * A rejection becomes its message, so outcome is either the key or the error text. By default the
 * plan is one part as large as the file.
 */
async function upload(file: File, provider = planFor([file.size]), options = {}) {
  const sent: number[] = [];
  bridge.orvaneMatrixPart = async (_part, bytes) => {
    sent.push((bytes as Blob).size);
    return {};
  };
  const outcome = await uploadMatrixAsset(file, provider as never, () => undefined, options).catch(
    ({ message }: Error) => message,
  );
  return { outcome, sent, asked: provider.mock.calls.map(([operation]) => operation) };
}

test('a file goes part by part, and the cloud hears when all have arrived', async () => {
  const provider = planFor([MIB, MIB, 5]);
  expect(await upload(fileOf(2 * MIB + 5), provider, { coverKey: 'cover' })).toEqual({
    outcome: 'key',
    sent: [MIB, MIB, 5],
    asked: ['upload_start', 'upload_finish'],
  });
  expect(provider.mock.lastCall?.[1]).toEqual({
    key: 'key',
    uploadId: 'upload',
    coverKey: 'cover',
  });
});

const unusable = '请选择不超过 500 MiB 的有效图片或视频。';
test.each([
  ['an empty file', new File([], 'clip', { type: 'video/mp4' }), {}],
  ['a document', fileOf(5, 'application/pdf'), {}],
  ['a video as a cover', fileOf(5), { cover: true }],
])('%s is refused before anything is sent', async (_case, file, options) => {
  expect(await upload(file, undefined, options)).toEqual({
    outcome: unusable,
    sent: [],
    asked: [],
  });
});

// The file has 5 bytes. A single part of 4 is sent, but the sum falls short; a part numbered 3 in
// second place is refused; and 3 + 3 = 6 is more than 5, so the second part stays back.
test.each([
  ['a part missing', planFor([4]), '分片数量不完整', [4]],
  ['a number left out', planFor([2, 3], [1, 3]), '上传分片不匹配', [2]],
  ['more bytes than there are', planFor([3, 3]), '上传分片不匹配', [3]],
])('a plan with %s is never finished', async (_case, provider, outcome, sent) => {
  expect(await upload(fileOf(5), provider)).toEqual({ outcome, sent, asked: ['upload_start'] });
});
