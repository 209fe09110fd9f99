/*
 * Plays a model hub in two halves: `answer` handles search, file lists and login, and a real HTTP
 * server on a local port sends the bytes. A download starts with a redirect from `answer` to that
 * server, where `send` streams the file. Both halves share the `hub` object, through which tests
 * add repositories, slow down or break off deliveries, and read which files were fetched.
 */
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Double, ServiceReply, ServiceRequest } from '../contract.ts';

export interface HubFileContent {
  content: Buffer;
  /** What the hub says instead of the truth. */
  announced?: { size?: number; sha256?: string };
}

export interface ModelHub extends Double {
  /** Files by repository and path. */
  repositories: Map<string, { downloads: number; files: Map<string, HubFileContent> }>;
  /** What files were asked for, and from which byte on. */
  fetched: { path: string; start: number; hasToken: boolean }[];
  /** How the next files come: in pieces with pauses, or broken off once after some bytes. */
  delivery: { pieceBytes: number; pauseMs: number; breakAfterBytes?: number | undefined };
}

/** The model hub at two addresses, as in reality: one lists, the other keeps the files. */
export async function createModelHub(): Promise<ModelHub> {
  const store = createServer((request, response) => {
    // Whatever `send` throws, such as on a malformed percent escape, ends that connection instead
    // of becoming an unhandled rejection.
    void send(request, response).catch(() => response.destroy());
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(store.listen(0, '127.0.0.1'), 'listening');
  const storeOrigin = `http://127.0.0.1:${(store.address() as AddressInfo).port}`;

  async function send(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodeURIComponent(request.url ?? '');
    // The path starts with a slash, so the first part is empty and skipped. What follows owner and
    // name is joined again, since files may lie in folders.
    const [, owner, name, ...rest] = path.split('/');
    const file = hub.repositories.get(`${owner}/${name}`)?.files.get(rest.join('/'));
    if (!file) return void response.writeHead(404).end();
    const { content } = file;
    // Just the open form `bytes=N-` counts; any other range is ignored and the whole file sent
    // with 200. Of 100 bytes, `bytes=40-` gives 206, 60 bytes and `bytes 40-99/100`, while
    // `bytes=100-` gives 416.
    const range = /^bytes=(\d+)-$/.exec(request.headers.range ?? '');
    const start = Number(range?.[1] ?? 0);
    const hasToken = request.headers.authorization !== undefined;
    // Noted before the range is checked, so a refused range is on record too, but a missing file
    // is not.
    hub.fetched.push({ path: rest.join('/'), start, hasToken });
    if (start >= content.length) return void response.writeHead(416).end();
    const span = `bytes ${start}-${content.length - 1}/${content.length}`;
    response.writeHead(range ? 206 : 200, {
      'content-length': content.length - start,
      ...(range && { 'content-range': span }),
    });
    const { pieceBytes, pauseMs } = hub.delivery;
    for (let at = start; at < content.length && !response.destroyed; at += pieceBytes) {
      const limit = hub.delivery.breakAfterBytes;
      // Checked between pieces and counted from `start`: with pieces of 1000 bytes and a limit of
      // 1500, two pieces are written before the break.
      if (limit !== undefined && at - start >= limit) {
        // Cleared so that the next request, typically one that resumes, gets through.
        hub.delivery.breakAfterBytes = undefined;
        return void response.destroy();
      }
      response.write(content.subarray(at, at + pieceBytes));
      if (pauseMs > 0) await sleep(pauseMs);
    }
    response.end();
  }

  /** The challenge of each code that was given out and not yet used. */
  const codes = new Map<string, string>();

  // Consents at once without a page to click through, and sends the browser back with a new code
  // and the caller's `state`.
  function grant(query: URLSearchParams): ServiceReply {
    const code = randomUUID();
    codes.set(code, query.get('code_challenge') ?? '');
    const back = new URL(query.get('redirect_uri') ?? '');
    back.search = String(new URLSearchParams({ code, state: query.get('state') ?? '' }));
    return { status: 302, headers: { location: back.href }, body: '' };
  }

  function exchange(fields: URLSearchParams): ServiceReply {
    const code = fields.get('code') ?? '';
    const proof = createHash('sha256').update(fields.get('code_verifier') ?? '');
    // The hash of the verifier must equal the challenge kept by `grant`. An unknown code has none
    // and fails.
    const isOwn = codes.get(code) === proof.digest('base64url');
    // Deleted whether or not the proof was right, so a code is good for one attempt.
    codes.delete(code);
    if (!isOwn) return { status: 400, body: { error: 'invalid_grant' } };
    return {
      body: { access_token: `hf_${randomUUID()}`, token_type: 'bearer', expires_in: 28_800 },
    };
  }

  function answer({ path, query, body }: ServiceRequest): ServiceReply {
    if (path === '/oauth/authorize') return grant(query);
    if (path === '/oauth/token') return exchange(new URLSearchParams(String(body)));
    if (path === '/api/models') {
      const words = (query.get('search') ?? '').toLowerCase();
      const found = [...hub.repositories]
        .filter(([id]) => id.toLowerCase().includes(words))
        .map(([id, { downloads }]) => ({ id, downloads }))
        .toSorted((a, b) => b.downloads - a.downloads);
      // Most downloaded first, and 20 at most unless the request names a limit.
      return { body: found.slice(0, Number(query.get('limit') ?? 20)) };
    }
    const listed = /^\/api\/models\/([^/]+\/[^/]+)\/tree\/main$/.exec(path)?.[1];
    const files = listed && hub.repositories.get(listed)?.files;
    if (files) return { body: [...files].map(([name, file]) => describe(name, file)) };
    // Neither repository nor file is looked up here; an unknown one is redirected as well and gets
    // its 404 from the store.
    const [, repository, file] = /^\/([^/]+\/[^/]+)\/resolve\/main\/(.+)$/.exec(path) ?? [];
    if (!repository) return { status: 404, body: { error: 'Repository not found' } };
    return { status: 302, headers: { location: `${storeOrigin}/${repository}/${file}` }, body: '' };
  }

  const hub: ModelHub = {
    origin: 'https://huggingface.co',
    addressSetting: 'HF_ENDPOINT',
    repositories: new Map(),
    fetched: [],
    delivery: { pieceBytes: 1 << 20, pauseMs: 0 },
    settings: { HF_OAUTH_CLIENT_ID: 'orvane-demo' },
    answer,
    stop: async () => {
      // `close` waits for open connections, so a download in the middle of its pauses would hold
      // up the stop.
      store.closeAllConnections();
      await new Promise((resolve) => store.close(resolve));
    },
  };
  return hub;
}

function describe(path: string, { content, announced }: HubFileContent) {
  // Size and hash can be misstated separately; what is not announced is taken from the content.
  const size = announced?.size ?? content.length;
  const oid = announced?.sha256 ?? createHash('sha256').update(content).digest('hex');
  // Only large files are kept apart; for others the hub names what Git calls their content.
  if (/\.(gguf|onnx)$/.test(path)) return { type: 'file', path, size, lfs: { oid, size } };
  // Git hashes a header with the length before the content, so this differs from a plain SHA-1 of
  // the bytes.
  const name = createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex');
  return { type: 'file', path, size, oid: name };
}
