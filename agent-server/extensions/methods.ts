import { homedir } from 'node:os';
import { z } from 'zod';
import { isInstalled } from './installed.ts';
import { isExtensionRecord } from '../config/records.ts';
import type { WritableConfigStore } from '../config/store.ts';
import { type ExtensionRecord, messageOf, type MethodTable } from '../contracts.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import { SIGN_IN_NEEDED, TOKEN_REFUSED } from './mcp/connection.ts';
import { extensionOpener, isUnbuilt } from './openExtension.ts';

/** Programs that are fetched at their first start take this long. */
const CHECK_LIMIT_MS = 60_000;

const reasons: readonly [RegExp, string][] = [
  [/^spawn .* ENOENT/m, '找不到这个命令，请检查拼写，或填写完整路径。'],
  [/^spawn .* EACCES/m, '没有运行这个命令的权限。'],
  [/ENOTFOUND|EAI_AGAIN/, '找不到这个地址的主机，请检查拼写和网络。'],
  [/ECONNREFUSED/, '这个地址拒绝连接，请检查端口，并确认服务已经启动。'],
  [/HTTP 40[13]|Unauthorized/i, '服务拒绝访问，请检查请求头或密钥。'],
  [/HTTP 40[45]/, '这个地址上没有 MCP 服务，请检查路径。'],
];

/** The network library says only "fetch failed"; what failed is told by its causes. */
function causesOf(error: unknown): string {
  if (!(error instanceof Error)) return '';
  return `${error.message} ${'code' in error ? String(error.code) : ''} ${causesOf(error.cause)}`;
}

/** What to do about it, then the other side's own words. */
function explain(error: unknown): string {
  const message = messageOf(error);
  if (message === SIGN_IN_NEEDED || message.startsWith(TOKEN_REFUSED)) return message;
  const causes = causesOf(error);
  const reason = reasons.find(([sign]) => sign.test(causes))?.[1];
  return `${reason ?? '没有得到 MCP 服务的应答。'}\n${message}`;
}

const checkRequest = z.object({
  extension: z.custom<ExtensionRecord>(isExtensionRecord, 'The extension has no name.'),
  /** Typed but not stored yet; they count before the stored ones. */
  secrets: z.record(z.string(), z.string()).default({}),
  workingDir: z.string().default(''),
});

export function extensionMethods(config: WritableConfigStore, store: SessionStore): MethodTable {
  return {
    /** Connects an extension once and lets it go; nothing is stored. */
    async 'config/extensions/check'(params) {
      const { extension, secrets, workingDir } = checkRequest.parse(params);
      const typed = new Map(Object.entries(secrets));
      const open = extensionOpener({
        ...config,
        secret: async (key) => typed.get(key) ?? config.secret(key),
      });
      const limit = AbortSignal.timeout(CHECK_LIMIT_MS);
      const place = { sessionId: '', workingDir: workingDir || homedir() };
      try {
        await (await open(extension, place, limit)).close();
      } catch (error) {
        const text = limit.aborted ? `${CHECK_LIMIT_MS / 1_000} 秒内没有应答。` : explain(error);
        throw new Error(text, { cause: error });
      }
    },

    /** The extensions that came with the application and cannot run here. */
    async 'config/extensions/missing'() {
      const missing = await Promise.all(
        (await config.extensions()).map(async ({ key, record }) =>
          isUnbuilt(record) || !(await isInstalled(record)) ? [key] : [],
        ),
      );
      return { configKeys: missing.flat() };
    },

    /**
     * Follows an extension that was renamed, or removed when there is no `to`. Earlier sessions
     * still have it under the old name, so its restrictions stay there as well; only the leave to
     * run unasked goes, which the next extension of that name must not inherit.
     */
    async 'tools/permissions/move'(params) {
      const names = z.object({ from: z.string().min(1), to: z.string().min(1).optional() });
      const { from, to } = names.parse(params);
      for (const [name, level] of store.toolPermissions()) {
        if (!name.startsWith(`${from}__`)) continue;
        if (level === 'always_allow') store.removeToolPermission(name);
        if (to) store.setToolPermission(to + name.slice(from.length), level);
      }
    },
  };
}
