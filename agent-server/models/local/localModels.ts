/*
 * Downloads language models, keeps their settings and answers questions through one engine process
 * per model. A question goes through `choose`, which checks the download and returns a light
 * engine object; loading waits until `stream` is used. The stream then reads the settings, makes
 * room in memory, runs the process and turns its failures into `ModelError`. The map of engines is
 * shared by questions, eviction and closing, so the moment at which an entry is read, set or
 * deleted matters.
 */
import { join } from 'node:path';
import {
  defaultLocalModelSettings,
  type LocalModelSettings,
} from '../../../shared/localModelSettings.ts';
import { formatByteCount } from '../../../shared/byteCount.ts';
import { changeFile, readTextFile } from '../../config/changeFile.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import {
  type ConfigStore,
  ModelError,
  type ModelEngine,
  type ModelEvent,
} from '../../contracts.ts';
import { Downloads } from '../../engines/downloads/downloads.ts';
import { EngineCrash, EngineProcess } from '../../engines/engineProcess.ts';
import { eventsOf } from '../../engines/eventsOf.ts';
import { hubOrigin, listHubFiles, type HubHeaders } from '../../engines/hub.ts';
import { hubToken } from './hubSignIn.ts';
import { freeMemory, variantsOf } from './variants.ts';

/** What the engine takes without a choice of the user. */
const USUAL_CONTEXT = 32_768;

/** The models on this computer: their files, their settings and the engines that hold them. */
export class LocalModels {
  readonly downloads: Downloads;
  readonly #config: Pick<ConfigStore, 'read' | 'secret'>;
  /** Each model in memory has one. */
  readonly #engines = new Map<string, EngineProcess>();
  /**
   * Holds the promise and not the list, so callers that come at the same time share one engine
   * run.
   */
  #templates: Promise<string[]> | undefined;

  constructor(root: string, config: Pick<ConfigStore, 'read' | 'secret'>) {
    this.#config = config;
    // The token goes along only to addresses under the hub's origin. The slash at the end matters:
    // without it, a longer host name that begins with the same text would match too.
    this.downloads = new Downloads(join(root, 'models', 'language'), (url) =>
      url.startsWith(`${hubOrigin()}/`) ? this.hubHeaders() : Promise.resolve({}),
    );
  }

  async hubHeaders(): Promise<HubHeaders> {
    const token = await hubToken(this.#config);
    return token ? { Authorization: `Bearer ${token}` } : {};
  }

  /** `spec` is a repository, or a model's id for a repeated try. Answers the model's id. */
  async download(spec: string, variantId?: string | null): Promise<string> {
    // For `owner/name:Q4_K_M` this gives the repository and `Q4_K_M`. A `variantId` passed beside
    // it wins over the one in `spec`.
    const [repo = '', ownVariant] = spec.split(':');
    const wanted = variantId ?? ownVariant;
    const files = await listHubFiles(repo, await this.hubHeaders());
    const variants = variantsOf(repo, files);
    // With no variant wanted the first one is taken, which is the one of highest quality, as
    // `variantsOf` sorts them that way.
    const variant = variants.find((one) => !wanted || one.variantId === wanted);
    if (!variant) throw new Error(`模型库中没有 ${spec} 的这个版本。`);
    if (!variant.supported) throw new Error(variant.unsupportedReason);
    await this.downloads.start(variant.modelId, variant.files);
    return variant.modelId;
  }

  /** The ids of the models that can be used. */
  async ready(): Promise<string[]> {
    const all = await this.downloads.list();
    return all.filter(({ state }) => state.status === 'completed').map(({ id }) => id);
  }

  isLoaded(id: string): boolean {
    return this.#engines.get(id)?.isRunning ?? false;
  }

  async evict(id: string): Promise<void> {
    const engine = this.#engines.get(id);
    // A question that comes while it ends gets an engine of its own.
    this.#engines.delete(id);
    // The error given here is what a question still running on this engine fails with. For an id
    // without an engine nothing happens.
    await engine?.end(new ModelError('模型已从内存中卸载，回答到此为止。', 'other'));
  }

  async delete(id: string): Promise<void> {
    // The engine has to let go of the model before its files are removed.
    await this.evict(id);
    await this.downloads.remove(id);
  }

  async settings(id: string): Promise<LocalModelSettings> {
    // A missing file counts as no choices, and JSON that is not an object is ignored. The merge is
    // shallow: a stored `sampling` replaces the default one as a whole.
    const stored: unknown = JSON.parse((await readTextFile(this.#settingsOf(id))) ?? '{}');
    return { ...defaultLocalModelSettings, ...(isObject(stored) ? stored : {}) };
  }

  async saveSettings(id: string, settings: LocalModelSettings): Promise<void> {
    // The settings file lies in the download's folder, so an id without a download is refused.
    if (!(await this.downloads.state(id))) throw new Error(`这台电脑上没有模型 ${id}。`);
    await changeFile(this.#settingsOf(id), 0o600, () => JSON.stringify(settings));
  }

  templates(): Promise<string[]> {
    this.#templates ??= (async () => {
      const engine = new EngineProcess();
      try {
        return await engine.run('listTemplates', undefined, new AbortController().signal);
      } catch (error) {
        // Forgets the failed promise; otherwise each later call would get the same error again.
        this.#templates = undefined;
        throw error;
      } finally {
        await engine.end();
      }
    })();
    return this.#templates;
  }

  /** Fails with `ModelError` when the model is not on this computer. */
  async choose(id: string): Promise<{ engine: ModelEngine; contextLimit: number }> {
    const known = (await this.downloads.list()).find((download) => download.id === id);
    const file = known?.files[0];
    if (!file || known.state.status !== 'completed') {
      const wayOut = '请在输入框下方更换模型，或到“设置 → 本地推理”下载它。';
      throw new ModelError(`模型 ${id} 不在这台电脑上。${wayOut}`, 'other');
    }
    const path = join(this.downloads.folderOf(id), file.name);
    const { contextSize } = await this.settings(id);
    const engine = this.#engine(id, path, known.state.totalBytes);
    // A `contextSize` of 0 or none means the usual 32768; a size of 512 is passed on as it is.
    return { engine, contextLimit: contextSize || USUAL_CONTEXT };
  }

  /** Where memory is short, models that answer nobody give way. Tells what the user waits for. */
  async #makeRoom(sizeBytes: number): Promise<string> {
    // Engines that are ended here stay in the map, and the next question for such a model runs on
    // the same `EngineProcess`.
    if (freeMemory() < sizeBytes) {
      const idle = [...this.#engines.values()].filter(({ isBusy }) => !isBusy);
      await Promise.all(idle.map((engine) => engine.end()));
    }
    // Measured again after the engines have ended. If memory is still short, the model is loaded
    // all the same and the user is told why it may be slow.
    const free = freeMemory();
    if (free >= sizeBytes) return '正在加载模型…';
    const [needed, left] = [sizeBytes, free].map(formatByteCount);
    return `正在加载模型。它需要 ${needed} 内存，现在只剩 ${left}，回答可能很慢；关闭其他程序会有帮助…`;
  }

  async close(): Promise<void> {
    const ends = [...this.#engines.values()].map((engine) => engine.end());
    await Promise.all([this.downloads.close(), ...ends]);
  }

  #engine(id: string, path: string, sizeBytes: number): ModelEngine {
    return {
      stream: (request, signal) =>
        eventsOf<ModelEvent>(async (emit) => {
          // Read for each question, so changed settings apply without choosing the model again.
          const settings = await this.settings(id);
          if (!this.isLoaded(id)) emit({ type: 'progress', text: await this.#makeRoom(sizeBytes) });
          // Looked up after the waiting above, with no `await` before it is set: two questions
          // arriving together share one process instead of loading the model twice.
          const process = this.#engines.get(id) ?? new EngineProcess();
          this.#engines.set(id, process);
          const params = { path, settings, request };
          // A crash rejects and is explained; a failure the engine itself reports comes back in
          // `outcome.failure`.
          const outcome = await process.run('answer', params, signal, emit).catch(explainCrash);
          if (!outcome.failure) return;
          // What the process holds is of no use, and the model would be listed as one in memory.
          if (!outcome.isLoaded && !process.isBusy) await process.end();
          const { message, kind, details } = outcome.failure;
          throw new ModelError(message, kind, details);
        }),
    };
  }

  #settingsOf(id: string): string {
    return join(this.downloads.folderOf(id), 'settings.json');
  }
}

function explainCrash(error: unknown): never {
  // Other errors pass unchanged, so the reason of an abort reaches the caller as it was given.
  if (!(error instanceof EngineCrash)) throw error;
  const text = '本机引擎意外退出了。再发一条消息会重新加载模型；如果总是这样，请换用更小的模型。';
  throw new ModelError(text, 'other');
}
