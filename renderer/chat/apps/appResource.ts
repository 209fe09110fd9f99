import { z } from 'zod';
import { isObject } from '../../../shared/jsonObject.ts';
import { listExtensionTools, readResource } from '../../agent/extensions/tools.ts';
import type { ToolEntry } from '../../agent/records/extensions.ts';

const TRIES = 6;
const FIRST_PAUSE_MS = 500;

const domains = z.array(z.string()).optional().catch(undefined);
const resourceMeta = z.object({
  csp: z
    .object({
      connectDomains: domains,
      resourceDomains: domains,
      frameDomains: domains,
      baseUriDomains: domains,
    })
    .nullable()
    .catch(null),
  prefersBorder: z.boolean().catch(true),
});

/** The page of an app, and what its extension says about it. */
export type AppPage = z.infer<typeof resourceMeta> & { html: string };

export const plainPage = (html: string): AppPage => ({ html, csp: null, prefersBorder: true });

interface PageSource {
  sessionId: string;
  extensionName: string;
  resourceUri: string;
  cachedHtml?: string | undefined;
}

/** The extension may still be starting. With a stored copy there is no need to wait for it. */
export async function fetchAppPage(source: PageSource, signal: AbortSignal): Promise<AppPage> {
  const { sessionId, extensionName, resourceUri, cachedHtml } = source;
  for (let attempt = 1; ; attempt += 1) {
    signal.throwIfAborted();
    try {
      const { text, _meta } = await readResource(sessionId, extensionName, resourceUri);
      const meta = resourceMeta.safeParse(_meta?.['ui']).data;
      return { ...plainPage(text || (cachedHtml ?? '')), ...meta };
    } catch (error) {
      if (cachedHtml || attempt === TRIES) throw error;
      const pauseMs = FIRST_PAUSE_MS * 2 ** (attempt - 1);
      console.warn(
        `[McpAppRenderer] Resource fetch attempt ${attempt}/${TRIES} failed, retrying in ${pauseMs}ms:`,
        error,
      );
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }
}

const toolLists = new Map<string, Promise<ToolEntry[]>>();

/** The apps of one session and extension share one request. */
export async function fetchToolInfo(sessionId: string, extensionName: string, toolName: string) {
  const key = `${sessionId}:${extensionName}`;
  const list = toolLists.get(key) ?? listExtensionTools(sessionId, extensionName);
  toolLists.set(key, list);
  const tools = await list.catch(() => void toolLists.delete(key));
  const fullName = extensionName ? `${extensionName}__${toolName}` : toolName;
  const tool = tools?.find(({ name }) => name === fullName);
  if (!tool) return undefined;
  const { description, inputSchema } = tool;
  return {
    name: toolName,
    ...(description && { description }),
    inputSchema: { ...(isObject(inputSchema) && inputSchema), type: 'object' as const },
  };
}

export type McpAppToolInfo = NonNullable<Awaited<ReturnType<typeof fetchToolInfo>>>;
