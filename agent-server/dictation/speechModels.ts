import { availableParallelism, totalmem } from 'node:os';
import type { Downloads } from '../engines/downloads/downloads.ts';
import { listHubFiles } from '../engines/hub.ts';
import type { SpeechModel } from '../engines/speech/transcribe.ts';

interface KnownModel {
  id: string;
  label: string;
  description: string;
  sizeMb: number;
  /** What a computer needs to keep up with its user. */
  cores: number;
  memoryGb: number;
}

/** The Whisper models, from the quickest to the most exact. */
const models: readonly KnownModel[] = [
  {
    id: 'tiny',
    label: 'Whisper Tiny',
    description: '最快、占用最少，适合配置较低的电脑；中文容易出错。',
    sizeMb: 104,
    cores: 0,
    memoryGb: 0,
  },
  {
    id: 'base',
    label: 'Whisper Base',
    description: '速度与准确度均衡。',
    sizeMb: 161,
    cores: 4,
    memoryGb: 4,
  },
  {
    id: 'small',
    label: 'Whisper Small',
    description: '最准确，中文效果最好，识别较慢。',
    sizeMb: 375,
    cores: 8,
    memoryGb: 8,
  },
];

const fileNames = (id: string) => ({
  encoder: `${id}-encoder.int8.onnx`,
  decoder: `${id}-decoder.int8.onnx`,
  tokens: `${id}-tokens.txt`,
});

function recommendedModel(): KnownModel | undefined {
  // The system keeps a part of the memory for itself.
  const memoryGb = Math.round(totalmem() / 2 ** 30);
  return models.findLast(
    (model) => availableParallelism() >= model.cores && memoryGb >= model.memoryGb,
  );
}

export class SpeechModels {
  readonly #downloads: Downloads;

  constructor(downloads: Downloads) {
    this.#downloads = downloads;
  }

  async list() {
    const recommended = recommendedModel();
    return Promise.all(
      models.map(async (model) => {
        const { id, label, description, sizeMb } = model;
        const status = (await this.#downloads.state(id))?.status;
        return {
          id,
          label,
          description,
          sizeMb,
          downloaded: status === 'completed',
          downloadInProgress: status === 'downloading',
          recommended: model === recommended,
        };
      }),
    );
  }

  /** The files of a model that is there as a whole. */
  async find(id: unknown): Promise<SpeechModel | undefined> {
    const known = models.find((model) => model.id === id);
    if (!known || (await this.#downloads.state(known.id))?.status !== 'completed') return undefined;
    return { folder: this.#downloads.folderOf(known.id), ...fileNames(known.id) };
  }

  async download(id: string): Promise<void> {
    this.#check(id);
    const names = Object.values(fileNames(id));
    const listed = await listHubFiles(`csukuangfj/sherpa-onnx-whisper-${id}`);
    const files = listed.filter(({ path }) => names.includes(path));
    if (files.length < names.length) throw new Error('模型库中缺少这个语音模型的文件。');
    await this.#downloads.start(id, files);
  }

  async progress(id: string) {
    this.#check(id);
    const state = await this.#downloads.state(id);
    if (!state || state.status === 'cancelled') return undefined;
    const { status, bytesDownloaded, totalBytes, error } = state;
    const progressPercent = totalBytes > 0 ? (bytesDownloaded / totalBytes) * 100 : 0;
    return { status, bytesDownloaded, totalBytes, progressPercent, ...(error && { error }) };
  }

  async cancel(id: string): Promise<void> {
    this.#check(id);
    await this.#downloads.cancel(id);
  }

  async remove(id: string): Promise<void> {
    this.#check(id);
    await this.#downloads.cancel(id);
    await this.#downloads.remove(id);
  }

  /** An id becomes a part of addresses and paths. */
  #check(id: string): void {
    if (!models.some((model) => model.id === id)) throw new Error(`没有语音模型“${id}”。`);
  }
}
