/**
 * How smoothly the window draws while 25 MiB go from the matrix workspace through the core to the
 * storage. The reference is the same with a file of 1 MiB. Prints one JSON line a figure.
 */
import { signIn, startApplication } from '../journeys/application.ts';
import { chooseVideo, openMatrix, openMatrixTab } from '../journeys/matrixWorkspace.ts';
import { measure, median, report } from '../measures.ts';
import { measureFrames } from '../pageTimes.ts';

const ROUNDS = 5;

const application = await startApplication();
try {
  const { page } = application;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(application, page);
  const dock = await openMatrix(page);
  await openMatrixTab(dock, '素材库');

  const uploads = async (megabytes: number) => {
    const rounds = { frame: [] as number[], time: [] as number[] };
    for (let round = 0; round < ROUNDS; round += 1) {
      await chooseVideo(dock, megabytes);
      const upload = async () => {
        await dock.getByRole('button', { name: '上传素材' }).click();
        await dock.getByText('上传登记完成').waitFor();
      };
      rounds.time.push(
        await measure(async () => rounds.frame.push(await measureFrames(page, upload))),
      );
      await dock.getByRole('button', { name: '关闭提示' }).click();
    }
    return { frame: median(rounds.frame), time: median(rounds.time) };
  };
  await uploads(1);
  const small = await uploads(1);
  const large = await uploads(25);
  const goal = 'at most 100 ms';
  report('upload 25 MiB, longest frame', large.frame, 'ms', { reference: small.frame, goal });
  report('upload 25 MiB', large.time, 'ms', { reference: small.time });
} finally {
  await application.stop();
}
process.exit(0);
