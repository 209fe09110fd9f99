/*
 * Runs `fitPictures` on whole requests and looks at the pictures that come out. `sent` puts each
 * picture into a tool result of its own message, so finding and replacing must both reach nested
 * parts. The first test covers leaving out old pictures by total size, the other two the scaling
 * of large ones.
 */
import { PhotonImage } from '@silvia-odwyer/photon-node';
import { expect, test, vi } from 'vitest';
import type { ModelPart } from '../contracts.ts';
import { fitPictures } from './fitPictures.ts';

// A busy machine may need longer than people would wait.
vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);

/**
 * The type is PNG even for the JPEG below; scaling goes by the first bytes of the data instead.
 */
const picture = (data: string): ModelPart => ({ type: 'image', data, mimeType: 'image/png' });

/** What a request with these pictures sends of them. */
async function sent(...pictures: ModelPart[]): Promise<ModelPart[]> {
  const call = { type: 'tool_result' as const, callId: 'c', failed: false };
  const messages = pictures.map((shown) => ({
    role: 'user' as const,
    parts: [{ ...call, parts: [shown] }],
  }));
  const request = { model: 'm', system: '', tools: [], messages };
  const fitting = await fitPictures(request, new AbortController().signal);
  return fitting.messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'tool_result' ? part.parts : [])),
  );
}

test('old pictures beyond a total size give way to a line, many at once', async () => {
  // These texts begin like no known picture, so none is large and each counts with its full
  // 1_900_000 characters.
  const shots = Array.from({ length: 14 }, (_, at) => picture(`${at}`.padEnd(1_900_000, 'A')));
  const counts = [];
  for (const length of [8, 9, 10, 11, 12, 13, 14]) {
    const parts = await sent(...shots.slice(0, length));
    expect(parts.at(-1)).toBe(shots[length - 1]);
    counts.push(parts.filter(({ type }) => type === 'image').length);
  }
  // Eight take 15.2 million, under the limit of 16. Nine take 17.1, so those ending within the
  // first 8 million go: four, which leaves five. The cut stays there up to twelve, then moves to
  // 16 million at thirteen and drops eight.
  expect(counts).toEqual([8, 5, 6, 7, 8, 5, 6]);
});

test('a large photo goes out small, held as it was; a drawing gets a white ground', async () => {
  const points = new Uint8Array(3_000 * 2_000 * 4).map((_, at) => (at % 4 === 3 ? 0 : 40));
  const drawing = Buffer.from(new PhotonImage(points, 3_000, 2_000).get_bytes());
  const opaque = new PhotonImage(
    points.map((value, at) => (at % 4 === 3 ? 255 : value)),
    3_000,
    2_000,
  );
  const photo = Buffer.from(opaque.get_bytes_jpeg(90));
  // `findNotes` takes the end of a segment from the length written in it, so other contents need a
  // matching length.
  const exif = Buffer.from('ffe1000c457869660000aabbccdd', 'hex');
  const turned = Buffer.concat([photo.subarray(0, 2), exif, photo.subarray(2)]);
  const parts = await sent(...[drawing, turned].map((bytes) => picture(bytes.toString('base64'))));
  const read = parts.map((part) => {
    const bytes = Buffer.from(part.type === 'image' ? part.data : '', 'base64');
    const image = PhotonImage.new_from_byteslice(bytes);
    const size = [image.get_width(), image.get_height()];
    return { size, first: image.get_raw_pixels()[0], isTurned: bytes.includes(exif) };
  });
  // The longest side becomes 2_000, and 2_000 × 2/3 rounds to 1_333. The drawing has alpha 0, so
  // its 40 turns into 255 on white; the opaque photo keeps 40.
  expect(read).toEqual([
    { size: [2_000, 1_333], first: 255, isTurned: false },
    { size: [2_000, 1_333], first: 40, isTurned: true },
  ]);
});

test('a screenshot that would be a larger file as a JPEG is made smaller all the same', async () => {
  const points = new Uint8Array(2_560 * 1_600 * 4).map((_, at) =>
    at % 4 === 3 || ((at >> 2) % 2_560) % 7 < 3 ? 255 : 0,
  );
  const shot = Buffer.from(new PhotonImage(points, 2_560, 1_600).get_bytes()).toString('base64');
  const [part] = await sent(picture(shot));
  const data = part?.type === 'image' ? part.data : '';
  // This secures the premise: the result is longer than the input and is used even so, because the
  // input was large by its side of 2_560 and not by its length.
  expect(data.length).toBeGreaterThan(shot.length);
  expect(PhotonImage.new_from_byteslice(Buffer.from(data, 'base64')).get_width()).toBe(2_000);
});
