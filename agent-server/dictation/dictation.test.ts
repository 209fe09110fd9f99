import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { encodeWav, SPEECH_RATE } from '../../shared/wav.ts';
import { createModelHub } from '../../standins/services/modelHub/modelHub.ts';
import { whisperFiles } from '../../standins/services/modelHub/tinyWhisper.ts';
import { startDouble } from '../../standins/services/services.ts';
import { createSpeechService } from '../../standins/services/speechService.ts';
import { openConfigStore } from '../config/store.ts';
import { ProviderSettings } from '../models/providers.ts';
import { openDictation } from './methods.ts';

/** A tone of so many seconds. */
function recordingOf(seconds: number): string {
  const samples = new Float32Array(seconds * SPEECH_RATE).map((_, at) => Math.sin(at / 5) / 2);
  return Buffer.from(encodeWav(samples)).toString('base64');
}

function open() {
  const root = mkdtempSync(join(tmpdir(), 'dictation-'));
  const config = openConfigStore(root);
  const { methods, close } = openDictation(root, config, new ProviderSettings(root, config));
  onTestFinished(async () => {
    await close();
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  });
  const ask = (method: string, params = {}) => methods[`dictation/${method}`]!(params);
  const transcribe = (provider: string, seconds = 1) =>
    ask('transcribe', { audio: recordingOf(seconds), mimeType: 'audio/wav', provider });
  return { root, config, ask, transcribe };
}

test('a downloaded model turns speech of any length into text, and a broken one says so', async () => {
  const { double: hub, address, stop } = await startDouble(await createModelHub());
  onTestFinished(stop);
  vi.stubEnv('HF_ENDPOINT', address);
  const files = whisperFiles('tiny', ['打开', '报告']);
  hub.repositories.set('csukuangfj/sherpa-onnx-whisper-tiny', { downloads: 1, files });
  const { root, config, ask, transcribe } = open();
  const tiny = { modelId: 'tiny' };
  await expect(transcribe('local')).rejects.toThrow('还没有选择本机语音模型');
  await ask('models/download', tiny);
  await expect
    .poll(() => ask('models/download/progress', tiny))
    .toMatchObject({ progress: { status: 'completed', progressPercent: 100 } });
  await config.change({ LOCAL_WHISPER_MODEL: 'tiny' });
  expect(await ask('config')).toMatchObject({ providers: { local: { configured: true } } });
  expect(await transcribe('local')).toEqual({ text: '打开报告' });
  expect(await transcribe('local', 0)).toEqual({ text: '' });
  // The engine itself hears only the first half minute.
  expect(await transcribe('local', 65)).toEqual({ text: '打开报告 打开报告 打开报告' });
  await ask('models/delete', tiny);
  expect(await ask('config')).toMatchObject({ providers: { local: { configured: false } } });
  await ask('models/download', tiny);
  await expect
    .poll(() => ask('models/download/progress', tiny))
    .toMatchObject({ progress: { status: 'completed' } });
  writeFileSync(join(root, 'speech-models/tiny/tiny-encoder.int8.onnx'), 'torn');
  await expect(transcribe('local')).rejects.toThrow(/^本机语音引擎.*重新下载。$/);
});

test('a service that refuses the key, fails or is no such service ends in a plain sentence', async () => {
  const service = await startDouble(createSpeechService({}));
  onTestFinished(service.stop);
  const { config, transcribe } = open();
  await expect(transcribe('openai')).rejects.toThrow('还没有 API Key');
  await config.change({ OPENAI_HOST: service.address });
  await config.changeSecrets({ OPENAI_API_KEY: 'sk-wrong' });
  await expect(transcribe('openai')).rejects.toThrow('没有接受 API Key');
  await config.changeSecrets({ OPENAI_API_KEY: service.double.key });
  expect(await transcribe('openai')).toEqual({ text: '' });
  service.disturbNext('/v1/audio/transcriptions', { answer: { body: '<html>' } });
  await expect(transcribe('openai')).rejects.toThrow('无法识别');
  await service.stop();
  await expect(transcribe('openai')).rejects.toThrow('那里没有服务在运行');
  await expect(transcribe('siliconflow')).rejects.toThrow('还没有填写听写服务的 API 密钥');
});
