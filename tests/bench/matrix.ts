/**
 * How smoothly the window draws while 25 MiB go from the matrix workspace through the core to the
 * storage. The reference is a window that only copies a part of 10 MiB. Prints one JSON line a figure.
 */
import { signIn, startApplication } from '../journeys/application.ts';
import { chooseVideo, openMatrix, openMatrixTab } from '../journeys/matrixWorkspace.ts';
import { measure, median, report } from '../measures.ts';
import { measureFrames } from '../pageTimes.ts';

/** A first round, which also loads the code, is not counted. */
const ROUNDS = 7;

/** Runs in the page. */
async function copyPart(): Promise<void> {
  const drawFrames = async () => {
    for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
  };
  const part = new Uint8Array(10 * 1024 * 1024).fill(1);
  await drawFrames();
  structuredClone(part);
  await drawFrames();
}

const application = await startApplication();
try {
  const { page } = application;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(application, page);
  const dock = await openMatrix(page);
  await openMatrixTab(dock, '素材库');
  await dock.getByRole('button', { name: '上传素材' }).click();

  const frames = { upload: [] as number[], copy: [] as number[] };
  const times: number[] = [];
  for (let round = 0; round <= ROUNDS; round += 1) {
    frames.copy.push(await measureFrames(page, () => page.evaluate(copyPart)));
    await chooseVideo(dock, 25);
    const upload = async () => {
      await dock.getByRole('button', { name: '上传素材' }).click();
      await dock.getByText('上传登记完成').waitFor();
    };
    times.push(await measure(async () => frames.upload.push(await measureFrames(page, upload))));
    await dock.getByRole('button', { name: '关闭提示' }).click();
  }
  const longest = (all: number[]) => median(all.slice(1));
  const more = { reference: longest(frames.copy), goal: 'at most 100 ms' };
  report('upload 25 MiB, longest frame', longest(frames.upload), 'ms', more);
  report('upload 25 MiB', longest(times), 'ms');
} finally {
  await application.stop();
}
process.exit(0);
