import { fromBase64 } from '../../../shared/office/base64.ts';
import { createStore } from '../../lib/store.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import { passOverUnknownMethod } from '../connection/agentErrors.ts';
import type { ToolEntry, ToolPermission } from '../records/extensions.ts';
import { resourceContent } from '../records/extensions.ts';
import { anyMap } from '../records/zod.ts';

export async function listTools(sessionId: string, extensionName?: string): Promise<ToolEntry[]> {
  const { nimbrel } = await getAcpClient();
  const params = { sessionId, extensionName: extensionName ?? null };
  return (await nimbrel.toolsList_unstable(params)).tools ?? [];
}

/** The session's tools, or only those whose name says they belong to `extensionName`. */
export async function listExtensionTools(
  sessionId: string,
  extensionName?: string,
): Promise<ToolEntry[]> {
  const { nimbrel } = await getAcpClient();
  const tools = (await nimbrel.toolsList_unstable({ sessionId })).tools ?? [];
  if (!extensionName) return tools;
  return tools.filter(({ name }) => name.startsWith(`${extensionName}__`));
}

export async function setToolPermissions(toolPermissions: ToolPermission[]): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.toolsPermissionsSet_unstable({ toolPermissions });
}

/** Levels are stored by name: they follow a renamed extension, or a removed one without `to`. */
export async function moveToolPermissions(from: string, to?: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.toolsPermissionsMove_unstable({ from, to }).catch(passOverUnknownMethod);
}

export interface CalledTool {
  readonly content: Record<string, unknown>[];
  readonly isError: boolean;
  readonly structuredContent?: unknown;
  readonly _meta?: Record<string, unknown> | undefined;
}

/** A page may call its tools every second; only what takes longer is worth a stop button. */
const LONG_CALL_MS = 1_000;

/** The session of each long call that a page has made and that still runs. */
export const longPageCalls = createStore<readonly string[]>([]);

/** Lists the call once it takes long; call the answer when it has ended. */
function watchCall(sessionId: string): () => void {
  let isListed = false;
  const timer = setTimeout(() => {
    isListed = true;
    longPageCalls.set([...longPageCalls.get(), sessionId]);
  }, LONG_CALL_MS);
  return () => {
    clearTimeout(timer);
    const calls = longPageCalls.get();
    if (isListed) longPageCalls.set(calls.toSpliced(calls.indexOf(sessionId), 1));
  };
}

/** A call that a page of an extension makes. It ends with `signal` and with a stop of the session. */
export async function callTool(
  sessionId: string,
  extensionName: string,
  toolName: string,
  args: Record<string, unknown> = {},
  signal?: AbortSignal,
): Promise<CalledTool> {
  const { nimbrel } = await getAcpClient();
  const name = `${extensionName}__${toolName}`;
  const params = { sessionId, extensionName, name, arguments: args };
  const end = watchCall(sessionId);
  const result = await nimbrel.toolsCall_unstable(params, signal).finally(end);
  return {
    content: result.content ?? [],
    isError: result.isError ?? false,
    structuredContent: result.structuredContent,
    _meta: result._meta ?? undefined,
  };
}

export interface Resource {
  readonly uri: string;
  readonly mimeType: string | null;
  readonly text: string;
  readonly _meta?: Record<string, unknown> | undefined;
}

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other);

export async function readResource(
  sessionId: string,
  extensionName: string,
  uri: string,
): Promise<Resource> {
  const { nimbrel } = await getAcpClient();
  const { result } = await nimbrel.resourcesRead_unstable({ sessionId, uri, extensionName });
  const contents: unknown[] = Array.isArray(result.contents) ? result.contents : [];
  const content = contents.flatMap((entry) => resourceContent.safeParse(entry).data ?? [])[0];
  if (!content) throw new Error(`Resource '${uri}' returned no contents`);
  return {
    uri: textOr(content.uri, uri),
    mimeType: textOr(content.mimeType ?? content.mime_type, null),
    text: textOr(content.text, undefined) ?? textFromBase64(textOr(content.blob, '')),
    _meta: anyMap.safeParse(content._meta ?? content.meta).data,
  };
}

function textFromBase64(base64: string): string {
  return new TextDecoder().decode(fromBase64(base64));
}
