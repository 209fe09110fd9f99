/*
 * Asks a model hub's HTTP API for repositories and for the files in one of them. Both queries go
 * through `ask`, which returns unchecked JSON; the zod schemas then validate it and throw on a
 * wrong shape. Single entries with unusable names are dropped without failing the list.
 */
import { posix } from 'node:path';
import { z } from 'zod';
import type { RemoteFile } from './downloads/fileDownload.ts';

const REQUEST_LIMIT_MS = 20_000;

/** A file in a repository of the model hub; `name` is that of its last part. */
export interface HubFile extends RemoteFile {
  /** The path from the repository's root. */
  path: string;
}

const repository = z.object({ id: z.string(), downloads: z.int().min(0).default(0) });
const treeEntry = z.object({
  type: z.string().optional(),
  path: z.string(),
  size: z.int().min(0).default(0),
  oid: z.string().default(''),
  lfs: z.object({ oid: z.string() }).nullish(),
});

export type HubRepository = z.infer<typeof repository>;

/** The hub or a mirror of it. */
export function hubOrigin(): string {
  // `||` lets an empty variable count as unset. Trailing slashes go because the paths appended to
  // the origin begin with one.
  return (process.env['HF_ENDPOINT'] || 'https://huggingface.co').replace(/\/+$/, '');
}

export type HubHeaders = Record<string, string>;

export async function searchHub(
  query: string,
  limit: number,
  headers: HubHeaders,
): Promise<HubRepository[]> {
  const wanted = { search: query, filter: 'gguf', sort: 'downloads', limit: String(limit) };
  const body = await ask(`/api/models?${new URLSearchParams(wanted)}`, headers);
  return z
    .array(repository)
    .parse(body)
    .filter(({ id }) => isRepository(id));
}

/** The files whose content the hub vouches for. */
export async function listHubFiles(repo: string, headers: HubHeaders = {}): Promise<HubFile[]> {
  // Must come first, as the name goes into the address unescaped.
  if (!isRepository(repo)) throw new Error(`“${repo}” 不是模型库中的名称。`);
  const body = await ask(`/api/models/${repo}/tree/main?recursive=true`, headers);
  return z
    .array(treeEntry)
    .parse(body)
    .flatMap((entry) => toFile(repo, entry));
}

/** Both parts become parts of addresses and names of folders. */
function isRepository(name: string): boolean {
  // Exactly one slash, and neither part may begin with a dot: `a/b.c` passes, `a/.b` and `a/../b`
  // do not.
  return /^[\w-][\w.-]*\/[\w-][\w.-]*$/.test(name);
}

function toFile(repo: string, entry: z.infer<typeof treeEntry>): HubFile[] {
  // For an LFS entry `oid` names only the small pointer file, so the digest of the content has to
  // come from `lfs`.
  const { path, size, oid, lfs } = entry;
  const name = posix.basename(path);
  const isSafe = /^[\w-][\w.+@() -]*$/.test(name) && !path.split('/').includes('..');
  // Without a digest the file could not be checked after its download.
  if (entry.type === 'directory' || !isSafe || !(lfs?.oid || oid)) return [];
  // Escapes each part by itself to keep the slashes between them: `a b/c.gguf` becomes
  // `a%20b/c.gguf`.
  const address = path.split('/').map(encodeURIComponent).join('/');
  return [
    {
      path,
      name,
      url: `${hubOrigin()}/${repo}/resolve/main/${address}`,
      sizeBytes: size,
      digest: lfs
        ? { kind: 'sha256', hex: lfs.oid.replace(/^sha256:/, '') }
        : { kind: 'git', hex: oid },
    },
  ];
}

async function ask(path: string, headers: HubHeaders): Promise<unknown> {
  // The limit also covers reading the body, since the signal stays tied to the response.
  const signal = AbortSignal.timeout(REQUEST_LIMIT_MS);
  const response = await fetch(`${hubOrigin()}${path}`, { headers, signal }).catch((cause) => {
    throw new Error(`无法连接模型库 ${new URL(hubOrigin()).host}，请检查网络。`, { cause });
  });
  if (response.status === 401 && headers['Authorization']) {
    throw new Error(
      '模型库没有接受访问令牌，请在“设置 → 模型 → 配置服务商”的 Hugging Face 中检查。',
    );
  }
  if (!response.ok) throw new Error(`模型库返回错误（${response.status}）。`);
  return response.json();
}
