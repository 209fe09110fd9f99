import { totalmem } from 'node:os';
import type { HubFile } from '../../engines/hub.ts';

export interface ModelVariant {
  variantId: string;
  label: string;
  backendId: string;
  format: string;
  modelId: string;
  downloadId: string;
  sizeBytes: number;
  filename: string;
  downloadUrl: string;
  /** What has to be downloaded; the engine is given the first one and finds the others itself. */
  files: readonly HubFile[];
  description: string;
  qualityRank: number;
  sharded: boolean;
  supported: boolean;
  unsupportedReason?: string;
}

const BACKEND = 'llama.cpp';
/** How much of the memory a model may take before the rest of the computer suffers. */
const MEMORY_SHARE = 0.85;
/** From here on an answer gains little and takes longer. */
const BALANCED_RANK = 45;

/** How the files of a large model are numbered. */
const part = /-(\d{5})-of-(\d{5})(?=\.gguf$)/i;
const quantization =
  /(?:^|[-._])((?:UD-)?(?:I?Q\d\w*|TQ\d\w*|MXFP4\w*|BF16|F16|F32|FP16))(?=[-._]|$)/i;

const descriptions: readonly [upTo: number, text: string][] = [
  [29, '占用最小，回答质量明显下降'],
  [39, '占用小，回答质量有所下降'],
  [49, '大小与质量均衡'],
  [69, '质量好，占用较大'],
  [255, '接近或等于原始质量，占用很大'],
];

/** What of the computer's memory a model could use. */
export function availableMemory(): number {
  return Math.min(totalmem(), process.constrainedMemory() || Infinity);
}

/** What a model could use now; macOS frees much of it only when somebody asks. */
export function freeMemory(): number {
  return process.platform === 'darwin' ? availableMemory() : process.availableMemory();
}

export function quantizationOf(filename: string): string {
  const name = filename.replace(/\.gguf$/i, '').replace(part, '');
  return quantization.exec(name)?.[1]?.toUpperCase() ?? name;
}

const grades: Record<string, number> = { XL: 6, L: 6, M: 5, S: 3 };

/** Ten for each bit of a weight, and a few for the larger kinds. */
function rankOf(label: string): number {
  if (/F32/.test(label)) return 255;
  if (/F16|FP16/.test(label)) return 160;
  const bits = Number(/\d/.exec(label)?.[0] ?? 4);
  const kind = /_(XL|L|M|S)$/.exec(label)?.[1] ?? '';
  return bits * 10 + (grades[kind] ?? 1);
}

/** All files of the model that begins with `first`, in their order. */
function filesFrom(first: HubFile, files: readonly HubFile[]): HubFile[] {
  const [, , count] = part.exec(first.path) ?? [];
  if (!count) return [first];
  return Array.from({ length: Number(count) }, (_, index) => {
    const path = first.path.replace(part, `-${String(index + 1).padStart(5, '0')}-of-${count}`);
    return files.find((file) => file.path === path);
  }).filter((file) => file !== undefined);
}

/** The model files of a repository that could be downloaded, best quality first. */
export function variantsOf(repo: string, files: readonly HubFile[]): ModelVariant[] {
  const models = files.filter(({ name }) => /\.gguf$/i.test(name) && !/mmproj|imatrix/i.test(name));
  const first = models.filter(({ name }) => Number(part.exec(name)?.[1] ?? 1) === 1);
  const labels = first.map(({ name }) => quantizationOf(name));
  const variants = first.map((file, index): ModelVariant => {
    const label = labels[index]!;
    const isOnly = labels.indexOf(label) === labels.lastIndexOf(label);
    const variantId = isOnly ? label : file.name.replace(/\.gguf$/i, '');
    const pieces = filesFrom(file, models);
    const count = Number(part.exec(file.name)?.[2] ?? 1);
    const supported = pieces.length === count;
    const qualityRank = rankOf(label);
    return {
      variantId,
      label,
      backendId: BACKEND,
      format: 'gguf',
      modelId: `${repo}:${variantId}`,
      downloadId: `${repo}:${variantId}`,
      sizeBytes: pieces.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
      filename: file.name,
      downloadUrl: file.url,
      files: pieces,
      description: descriptions.find(([upTo]) => qualityRank <= upTo)?.[1] ?? '',
      qualityRank,
      sharded: count > 1,
      supported,
      ...(!supported && { unsupportedReason: '模型库中缺少这个模型的部分文件。' }),
    };
  });
  return variants.toSorted((a, b) => b.qualityRank - a.qualityRank);
}

/** The best of those that fit into memory and are not slow for their quality. */
export function recommend(variants: readonly ModelVariant[], memory: number): number | null {
  const fits = ({ supported, sizeBytes }: ModelVariant) =>
    supported && sizeBytes <= memory * MEMORY_SHARE;
  const balanced = variants.findIndex((one) => fits(one) && one.qualityRank <= BALANCED_RANK);
  const index = balanced >= 0 ? balanced : variants.findLastIndex(fits);
  return index >= 0 ? index : null;
}
