import { EngineCrash, EngineProcess } from '../engines/engineProcess.ts';
import type { SpeechModel } from '../engines/speech/transcribe.ts';

/** Whoever dictates again soon does not wait for the model to load. */
const IDLE_LIMIT_MS = 5 * 60_000;

/** Recognises speech on this computer. Its engine takes memory only while somebody dictates. */
export class LocalSpeech {
  readonly #engine = new EngineProcess();
  #idle: NodeJS.Timeout | undefined;
  #running = 0;

  async transcribe(
    model: SpeechModel,
    samples: Float32Array,
    signal: AbortSignal,
  ): Promise<string> {
    clearTimeout(this.#idle);
    this.#running += 1;
    try {
      return await this.#engine.run('transcribe', { model, samples }, signal);
    } catch (error) {
      if (signal.aborted) throw error;
      const reason =
        error instanceof EngineCrash ? '本机语音引擎意外退出了' : '本机语音引擎无法载入模型';
      throw new Error(`${reason}。请再试一次；如果仍然失败，请在语音设置中删除模型后重新下载。`, {
        cause: error,
      });
    } finally {
      this.#running -= 1;
      if (this.#running === 0) {
        this.#idle = setTimeout(() => void this.#engine.end(), IDLE_LIMIT_MS).unref();
      }
    }
  }

  /** Frees the files of its model, too. */
  async end(): Promise<void> {
    clearTimeout(this.#idle);
    await this.#engine.end();
  }
}
