/*
 * Follows spoken words from a prepared microphone into the message box or the chat, through a
 * speech service double or a downloaded model. `start` launches the application with the program
 * that speaks, signs in and then wraps the page's access to the microphone, so that `isListening`
 * can tell whether it is open. Services have to run before `start`, since their addresses go into
 * its environment. What has to be cleared away besides the application is collected in `ends`.
 */
import { expect, type Page, test } from '@playwright/test';
import { createModelHub } from '../../standins/services/modelHub/modelHub.ts';
import { whisperFiles } from '../../standins/services/modelHub/tinyWhisper.ts';
import { startDouble } from '../../standins/services/services.ts';
import { createSpeechService } from '../../standins/services/speechService.ts';
import { type Application, press, signIn, startApplication } from './application.ts';
import { recordingOf, speakInto } from './microphone.ts';

let application: Application;
let page: Page;
let ends: (() => unknown)[] = [];

// The application stops first, so that the services it may still be calling do not vanish under
// it. The list is emptied so that the next test does not run the same endings again.
test.afterEach(async () => {
  await application.stop();
  await Promise.all(ends.map((end) => end()));
  ends = [];
});

async function start(
  words: readonly string[],
  env: NodeJS.ProcessEnv,
  { repeats = false } = {},
): Promise<void> {
  const { program, remove } = speakInto(words, { repeats });
  ends.push(remove);
  application = await startApplication({ env: { ...env, CHROMIUM: program } });
  page = application.page;
  await signIn(application, page);
  await followMicrophone();
}

/** Lets `isListening` see what the page does with the microphone. */
const followMicrophone = () =>
  page.evaluate(() => {
    const { mediaDevices } = navigator;
    // Bound to its object, since the browser refuses the method when it is called without it.
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    // The list hangs on the page's `window`. A reload drops both it and the wrapper, and
    // `isListening` would then fail instead of answering false.
    const tracks: MediaStreamTrack[] = Object.assign(window, { tracks: [] }).tracks;
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
  });
/**
 * A track stays `live` until it is stopped, even when it is muted. Before the first use of the
 * microphone the list is empty and the answer is false.
 */
const isListening = () =>
  page.evaluate(() =>
    (Reflect.get(window, 'tracks') as MediaStreamTrack[]).some((track) => {
      return track.readyState === 'live';
    }),
  );

const visible = { visible: true };
const textBox = () => page.getByRole('textbox', { name: '消息', exact: true }).filter(visible);
const microphone = () => page.getByRole('button', { name: /^Voice dictation/ }).filter(visible);

async function chooseProvider(name: string): Promise<void> {
  await press(page, page.getByRole('combobox', { name: '语音听写服务' }));
  await page.getByRole('option', { name }).press('Enter');
  // Waits until the list has gone, so that an Escape sent next reaches what lies beneath it.
  await expect(page.getByRole('listbox')).toHaveCount(0);
}

async function startService() {
  const known = ['open the report', 'submit'];
  // Pairs each phrase with its recording, so that the service can tell which words it was sent.
  const vocabulary = Object.fromEntries(known.map((words) => [words, recordingOf(words)]));
  const service = await startDouble(createSpeechService(vocabulary));
  ends.push(service.stop);
  const env = { OPENAI_HOST: service.address, OPENAI_API_KEY: service.double.key };
  return { known, service, env };
}

test('what is said is written, “submit” sends it, and the microphone closes with its chat', async () => {
  const { known, service, env } = await startService();
  await start(known, env);

  await press(page, page.getByRole('button', { name: '配置语音听写' }));
  await chooseProvider('Openai');
  await page.keyboard.press('Escape');
  // The order to send is understood before the sentence that it ends.
  const isSecondHere = () => expect.poll(() => service.requests.length).toBe(2);
  // The first request brings the count to 1 and is held back; “submit” brings it to 2 and releases
  // it. So the answers arrive in the wrong order, and the sentence must still be sent whole.
  service.disturbNext('/v1/audio/transcriptions', { meanwhile: isSecondHere });
  await press(page, microphone());
  await expect(page.getByText('录音中…')).toBeVisible();
  await expect(page).toHaveURL(/resumeSessionId/);
  await expect(page.getByText('open the report', { exact: true }).first()).toBeVisible();
  // Nobody pressed the microphone again: sending has to close it.
  await expect.poll(isListening).toBe(false);

  // A refused key is told, and the chat goes on listening.
  const refusal = { answer: { status: 401, body: {} } };
  service.disturbNext('/v1/audio/transcriptions', refusal);
  await microphone().click();
  await expect(page.getByText('没有接受 API Key')).toBeVisible();
  expect(await isListening()).toBe(true);
  // An order to send that comes while the sentence before it waits sends nothing; a later one would.
  await expect.poll(() => service.requests.length).toBe(4);
  // The four requests are two from each half of the test. The sentence that was refused is tried
  // again and must stay in the box unsent, because the order to send was already passed over.
  await page.getByRole('button', { name: '重试' }).click();
  await expect(textBox()).toHaveValue('open the report');
  // Leaving the chat closes the microphone that was still open in it.
  await page.getByRole('button', { name: '新对话', exact: true }).click();
  await expect.poll(isListening).toBe(false);

  const faults = { NotAllowedError: '没有使用麦克风的权限', NotFoundError: '没有找到麦克风' };
  for (const [name, sentence] of Object.entries(faults)) {
    await page.evaluate((fault) => {
      // Replaces the access for good, so this has to come last. The second argument becomes the
      // name of the error, and the page picks its sentence by that name: `NotFoundError` has to
      // give 没有找到麦克风.
      navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', fault));
    }, name);
    await microphone().click();
    await expect(page.getByText(sentence)).toBeVisible();
  }
});

test('a downloaded model writes what is said', async () => {
  const hub = await startDouble(await createModelHub());
  ends.push(hub.stop);
  for (const size of ['tiny', 'base', 'small']) {
    // The words spoken below are English and those of the model Chinese, so 打开报告 in the box can
    // only come from these files.
    const files = whisperFiles(size, ['打开', '报告']);
    const repository = `csukuangfj/sherpa-onnx-whisper-${size}`;
    hub.double.repositories.set(repository, { downloads: 1, files });
  }
  await start(['open the report'], { HF_ENDPOINT: hub.address });
  await page.getByRole('button', { name: '配置语音听写' }).click();
  await chooseProvider('Local');
  await press(page, page.getByRole('button', { name: '下载', exact: true }));
  const inUse = page.getByText('使用中');
  await expect(inUse).toBeVisible();

  // After a deletion the model has to be offered again, and a second download has to work like the
  // first.
  await press(page, page.getByRole('button', { name: /^删除/ }));
  await press(page, page.getByRole('button', { name: '确定' }));
  await expect(page.getByRole('button', { name: '下载', exact: true })).toBeVisible();
  await expect(inUse).toBeHidden();
  await press(page, page.getByRole('button', { name: '下载', exact: true }));
  await expect(inUse).toBeVisible();

  await page.keyboard.press('Escape');
  await microphone().click();
  await expect(textBox()).toHaveValue('打开报告');
  // The second press closes the microphone, and the keyboard focus goes back to the text box.
  await microphone().click();
  await expect.poll(isListening).toBe(false);
  await expect(textBox()).toBeFocused();
});

test('nobody listens any more behind a reload or a closed window', async () => {
  const { service, env } = await startService();
  // With `repeats` the words keep coming, so silence at the service means that the microphone is
  // closed and not that nothing was said.
  await start(['open the report'], env, { repeats: true });
  await page.getByRole('button', { name: '配置语音听写' }).click();
  await chooseProvider('Openai');
  await page.keyboard.press('Escape');
  // This window does the waiting, since a page cannot be waited on once it is closed.
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  // The reload has to come first: after `close` there is no page left for another round.
  for (const leave of [() => page.reload(), () => page.close()]) {
    // Counted anew in each round, so that requests of the round before do not pass for this one.
    const before = service.requests.length;
    await microphone().click();
    await expect.poll(() => service.requests.length).toBeGreaterThan(before);
    await leave();
    // What was being said may still come; an open microphone would hear the words again.
    await second.waitForTimeout(3_000);
    const heard = service.requests.length;
    await second.waitForTimeout(4_000);
    expect(service.requests).toHaveLength(heard);
  }
});
