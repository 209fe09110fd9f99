import { join } from 'node:path';
import { z } from 'zod';
import { decodeWav } from '../../shared/wav.ts';
import type { WritableConfigStore } from '../config/store.ts';
import type { MethodTable } from '../contracts.ts';
import { Downloads } from '../engines/downloads/downloads.ts';
import type { ProviderSettings } from '../models/providers.ts';
import { LocalSpeech } from './localSpeech.ts';
import { SpeechModels } from './speechModels.ts';
import { SpeechServices } from './speechServices.ts';

/** Names the speech model that the user has chosen. */
const CHOSEN_MODEL = 'LOCAL_WHISPER_MODEL';
const LOCAL = 'local';

const utterance = z.object({ audio: z.base64(), mimeType: z.string(), provider: z.string() });
const named = z.object({ modelId: z.string() });

/** Turns what the user says into text, by a service or on this computer. */
export function openDictation(
  root: string,
  config: WritableConfigStore,
  providers: ProviderSettings,
): { methods: MethodTable; close: () => Promise<void> } {
  const downloads = new Downloads(join(root, 'speech-models'));
  const models = new SpeechModels(downloads);
  const services = new SpeechServices(config, providers);
  const speech = new LocalSpeech();
  const closing = new AbortController();

  const chosenModel = async () => models.find(await config.read(CHOSEN_MODEL));

  async function transcribeHere(audio: Buffer): Promise<string> {
    const model = await chosenModel();
    if (!model) throw new Error('还没有选择本机语音模型，请在语音设置中下载并选择一个。');
    const samples = decodeWav(audio);
    if (!samples) throw new Error('录音的格式不受支持。');
    return speech.transcribe(model, samples, closing.signal);
  }

  const methods: MethodTable = {
    async 'dictation/transcribe'(params) {
      const { audio, mimeType, provider } = utterance.parse(params);
      const bytes = Buffer.from(audio, 'base64');
      const text =
        provider === LOCAL
          ? await transcribeHere(bytes)
          : await services.transcribe(
              provider,
              new Blob([bytes], { type: mimeType }),
              closing.signal,
            );
      return { text: text.trim() };
    },
    async 'dictation/config'() {
      const local = {
        configured: (await chosenModel()) !== undefined,
        description: '在这台电脑上识别，录音不会离开本机。',
        usesProviderConfig: false,
        modelConfigKey: CHOSEN_MODEL,
      };
      // The one that needs no key comes first.
      return { providers: { [LOCAL]: local, ...(await services.list()) } };
    },
    'dictation/models/list': async () => ({ models: await models.list() }),
    async 'dictation/models/download'(params) {
      await models.download(named.parse(params).modelId);
      return {};
    },
    async 'dictation/models/download/progress'(params) {
      return { progress: await models.progress(named.parse(params).modelId) };
    },
    async 'dictation/models/cancel'(params) {
      await models.cancel(named.parse(params).modelId);
      return {};
    },
    async 'dictation/models/delete'(params) {
      // On Windows nobody can delete the files that an engine has open.
      await speech.end();
      await models.remove(named.parse(params).modelId);
      return {};
    },
  };
  return {
    methods,
    async close() {
      closing.abort();
      await Promise.all([downloads.close(), speech.end()]);
    },
  };
}
