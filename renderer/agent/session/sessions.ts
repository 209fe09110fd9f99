import { getAcpClient, isAcpReconnecting } from '../connection/acpConnection.ts';
import { copyAskMark } from '../decisions/askOnly.ts';
import type { Message } from '../message.ts';
import type { NimbrelExtension } from '../records/extensions.ts';
import { extensionLoadResult } from '../records/extensions.ts';
import { recipe } from '../records/recipes.ts';
import type { Recipe } from '../records/recipes.ts';
import type { SessionInfo } from '../records/sessions.ts';
import { sessionInfo } from '../records/sessions.ts';
import { anyMap, checkAnswer, count, optionalText, textMap, z } from '../records/zod.ts';

export type SessionMode = 'auto' | 'approve' | 'smart_approve';

export interface ModelConfig {
  model_name: string;
  toolshim: boolean;
}

/** An open session as the screens know it. */
export interface Session {
  id: string;
  name: string;
  working_dir: string;
  created_at: string;
  updated_at: string;
  last_message_at?: string | undefined;
  message_count: number;
  extension_data: Record<string, unknown>;
  /** How the session asks before it runs tools. */
  nimbrel_mode?: SessionMode;
  archived_at?: string | undefined;
  project_id?: string | undefined;
  provider_name?: string | undefined;
  model_config: ModelConfig | null;
  session_type?: string | undefined;
  recipe?: Recipe | undefined;
  user_recipe_values?: Record<string, string> | undefined;
  user_set_name?: boolean | undefined;
  last_message_snippet?: string | undefined;
  /** Another window was at work on the last turn when the session was loaded. */
  runs_elsewhere?: boolean | undefined;
}

export interface SessionListItem {
  id: string;
  name: string;
  workingDir: string;
  updatedAt: string;
  messageCount: number;
  lastMessageAt?: string | undefined;
  createdAt: string;
  archivedAt?: string | undefined;
  projectId?: string | undefined;
  providerId?: string | undefined;
  modelId?: string | undefined;
  userSetName?: boolean | undefined;
  /** The program ended in the middle of its turn, and nobody has opened it since. */
  isCutOff?: boolean | undefined;
  /** The run of a scheduled task could not do its work, and nobody has gone on with it. */
  hasFailed?: boolean | undefined;
  hasRecipe?: boolean | undefined;
  sessionType?: string | undefined;
}

const LISTED_TYPES = ['user', 'scheduled'];
const LONGEST_ARCHIVE_SEARCH_PAGES = 20;

const text = z.string().optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);

/** What the agent adds to a session; a field of another type counts as absent. */
const sessionMeta = z.object({
  createdAt: text,
  lastMessageAt: text,
  messageCount: count.catch(0),
  archivedAt: text,
  projectId: text,
  providerId: text,
  modelId: text,
  userSetName: flag,
  hasRecipe: flag,
  isCutOff: flag,
  hasFailed: flag,
  sessionType: text,
  lastMessageSnippet: text,
});

const loadMeta = z.object({
  recipe: recipe.optional().catch(undefined),
  userRecipeValues: textMap.optional().catch(undefined),
  extensionResults: z.array(extensionLoadResult).optional().catch(undefined),
  workingDir: text,
  runsElsewhere: flag,
});

const loadResponse = z.looseObject({
  modes: z.looseObject({ currentModeId: z.string() }).nullish(),
  _meta: anyMap.nullish(),
});
export type SessionLoadResponse = z.infer<typeof loadResponse>;

const newSessionResponse = loadResponse.extend({ sessionId: z.string() });
const listResponse = z.object({ sessions: z.array(sessionInfo), nextCursor: optionalText });
const forkResponse = z.object({ sessionId: z.string() });

/** What the agent says about a session when it loads or creates it. */
export type SessionLoadMeta = z.infer<typeof loadMeta> & { mode?: SessionMode | undefined };

export interface SessionPage {
  readonly sessions: SessionListItem[];
  readonly nextCursor: string | null;
}

export interface NewSessionOptions {
  readonly recipeId?: string | undefined;
  /** The text of a recipe link behind its prefix. */
  readonly recipeDeeplink?: string | undefined;
  readonly recipeParameterScopeId?: string | undefined;
  readonly scheduledJobId?: string | undefined;
  /** The page of an app calls tools in it. It is no chat: no list has it. */
  readonly isForApp?: boolean;
}

export interface LoadedSession {
  readonly sessionInfo: SessionInfo;
  readonly response: SessionLoadResponse;
  readonly meta: SessionLoadMeta;
}

interface SessionChoice {
  readonly includeAcp?: boolean;
  readonly keyword?: string;
  /** False leaves out the archived ones. */
  readonly archived?: false;
}

export async function acpListSessions(
  cursor?: string,
  { includeAcp = false, keyword = '', archived }: SessionChoice = {},
): Promise<SessionPage> {
  const query = keyword.trim();
  const types = includeAcp ? [...LISTED_TYPES, 'acp'] : LISTED_TYPES;
  const answer = await request('session/list', listResponse, {
    ...(cursor && { cursor }),
    _meta: { types, ...(query && { query }), ...(archived === false && { archived }) },
  });
  return { sessions: answer.sessions.map(toListItem), nextCursor: answer.nextCursor ?? null };
}

/** Reads on until there are `limit` wanted sessions, or no more. */
async function findSessions(
  limit: number,
  isWanted: (session: SessionListItem) => boolean,
  choice?: SessionChoice,
  mostPages = Infinity,
): Promise<SessionListItem[]> {
  const found: SessionListItem[] = [];
  const seen = new Set<string>();
  let cursor: string | undefined;
  for (let page = 0; page < mostPages && found.length < limit; page += 1) {
    const { sessions, nextCursor } = await acpListSessions(cursor, choice);
    found.push(...sessions.filter(isWanted));
    if (!nextCursor || seen.has(nextCursor)) break;
    seen.add(nextCursor);
    cursor = nextCursor;
  }
  return found.slice(0, limit);
}

export async function acpListRecentSessions(limit: number): Promise<SessionListItem[]> {
  return findSessions(limit, () => true, undefined, 1);
}

/** The latest sessions that are not archived; without a limit all of them. */
export async function acpListOpenSessions(
  limit = Infinity,
  isWanted: (session: SessionListItem) => boolean = () => true,
): Promise<SessionListItem[]> {
  const isOpen = (session: SessionListItem) => !session.archivedAt && isWanted(session);
  return findSessions(limit, isOpen, { archived: false });
}

export async function acpListArchivedSessions(limit = 200): Promise<SessionListItem[]> {
  const isArchived = ({ archivedAt }: SessionListItem) => Boolean(archivedAt);
  return findSessions(limit, isArchived, undefined, LONGEST_ARCHIVE_SEARCH_PAGES);
}

export async function acpGetSessionInfo(sessionId: string): Promise<SessionListItem> {
  return toListItem(await fetchSessionInfo(sessionId));
}

const loads = new Map<string, Promise<LoadedSession>>();

export const isSessionLoading = (sessionId: string): boolean => loads.has(sessionId);

/** The conversation itself arrives as session updates; callers at the same time share one load. */
export function acpLoadSession(sessionId: string): Promise<LoadedSession> {
  const running = loads.get(sessionId);
  if (running) return running;
  const load = loadSession(sessionId).finally(() => loads.delete(sessionId));
  loads.set(sessionId, load);
  return load;
}

/** Resolves when the agent has had the chance to ask its questions again over the next connection. */
async function untilLoadedAgain(sessionId: string): Promise<void> {
  while (isAcpReconnecting()) await getAcpClient().catch(() => undefined);
  // Screens load their sessions now.
  await new Promise((resolve) => setTimeout(resolve));
  if (isSessionLoading(sessionId)) await acpLoadSession(sessionId).catch(() => undefined);
}

/** What the agent asks the user outside of a tool call. */
export interface AgentQuestion {
  /** The connection over which it was asked has broken. The agent asks again over the next one. */
  isLost: boolean;
}

/** Calls `giveUp` when the agent has taken its question back, or is gone for good. */
export function followQuestion(
  sessionId: string,
  question: AgentQuestion,
  signal: AbortSignal | undefined,
  giveUp: () => void,
): void {
  signal?.addEventListener('abort', () => {
    // Only a moment later it is known whether the agent took the question back or was lost itself.
    setTimeout(() => {
      question.isLost = isAcpReconnecting();
      if (question.isLost) void untilLoadedAgain(sessionId).then(giveUp);
      else giveUp();
    });
  });
}

/** Loads over one connection: over another one the agent would not tell what goes on. */
async function loadSession(sessionId: string): Promise<LoadedSession> {
  const { connection, nimbrel } = await getAcpClient();
  const { session } = await nimbrel.sessionInfo_unstable({ sessionId });
  const params = { sessionId, cwd: session.cwd, mcpServers: [], _meta: { batches: true } };
  const answer = await connection.agent.request<unknown>('session/load', params);
  const response = checkAnswer('session/load', loadResponse, answer);
  // Only now does the agent know the session's model and last message for certain.
  const { session: sessionInfo } = await nimbrel.sessionInfo_unstable({ sessionId });
  return { sessionInfo, response, meta: toLoadMeta(response) };
}

/** Without `enabledExtensions` the agent loads its configured ones, with an empty list none. */
export async function acpNewSession(
  workingDir: string,
  enabledExtensions?: readonly NimbrelExtension[],
  options: NewSessionOptions = {},
): Promise<{ sessionId: string; sessionInfo: SessionInfo; meta: SessionLoadMeta }> {
  const { recipeId, recipeDeeplink, recipeParameterScopeId, scheduledJobId, isForApp } = options;
  const response = await request('session/new', newSessionResponse, {
    cwd: workingDir,
    mcpServers: [],
    _meta: {
      client: isForApp ? 'nimbrel-app' : 'nimbrel-desktop',
      ...(enabledExtensions && { enabledExtensions }),
      ...(recipeId ? { recipeId } : recipeDeeplink && { recipeDeeplink }),
      ...(recipeParameterScopeId && { recipeParameterScopeId }),
      ...(scheduledJobId && { scheduledJobId }),
    },
  });
  const { sessionId } = response;
  return { sessionId, sessionInfo: await fetchSessionInfo(sessionId), meta: toLoadMeta(response) };
}

export async function acpDeleteSession(sessionId: string): Promise<void> {
  const { connection } = await getAcpClient();
  await connection.agent.request('session/delete', { sessionId });
}

export async function acpArchiveSession(sessionId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionArchive_unstable({ sessionId });
}

export async function acpUnarchiveSession(sessionId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionUnarchive_unstable({ sessionId });
}

export async function acpCloseSession(sessionId: string): Promise<void> {
  const { connection } = await getAcpClient();
  await connection.agent.request('session/close', { sessionId });
}

export async function acpRenameSession(sessionId: string, title: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionRename_unstable({ sessionId, title });
}

export async function acpUpdateSessionWorkingDir(
  sessionId: string,
  workingDir: string,
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionWorkingDirUpdate_unstable({ sessionId, workingDir });
}

/** Agents that do not know the id cut by the second, and take all that was said in it. */
type Place = Pick<Message, 'id' | 'created'>;

/** Deletes this message and all that follows. */
export async function acpTruncateConversation(
  sessionId: string,
  { id: messageId, created: truncateFrom }: Place,
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  const _meta = { messageId };
  await nimbrel.sessionConversationTruncate_unstable({ sessionId, truncateFrom, _meta });
}

/** Copies a session, up to the message `before` if one is given, and answers the copy's id. */
export async function acpForkSession(sessionId: string, before?: Place): Promise<string> {
  const { cwd } = await fetchSessionInfo(sessionId);
  const answer = await request('session/fork', forkResponse, {
    sessionId,
    cwd,
    ...(before && { _meta: { conversationBefore: before.created, messageId: before.id } }),
  });
  copyAskMark(sessionId, answer.sessionId);
  return answer.sessionId;
}

export async function acpExportSession(
  sessionId: string,
  format: 'json' | 'markdown' = 'json',
): Promise<string> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.sessionExport_unstable({ sessionId, format })).data;
}

export async function acpImportSession(input: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionImport_unstable({ input });
}

export function toSessionRecord(info: SessionInfo, loaded: SessionLoadMeta = {}): Session {
  const meta = sessionMeta.parse(info._meta ?? {});
  const createdAt = meta.createdAt ?? info.updatedAt ?? '';
  return {
    id: info.sessionId,
    name: info.title ?? '',
    working_dir: loaded.workingDir ?? info.cwd,
    created_at: createdAt,
    updated_at: info.updatedAt ?? createdAt,
    last_message_at: meta.lastMessageAt,
    message_count: meta.messageCount,
    extension_data: {},
    ...(loaded.mode && { nimbrel_mode: loaded.mode }),
    archived_at: meta.archivedAt,
    project_id: meta.projectId,
    provider_name: meta.providerId,
    model_config: meta.modelId ? { model_name: meta.modelId, toolshim: false } : null,
    session_type: meta.sessionType,
    recipe: loaded.recipe,
    user_recipe_values: loaded.userRecipeValues,
    user_set_name: meta.userSetName,
    last_message_snippet: meta.lastMessageSnippet,
    runs_elsewhere: loaded.runsElsewhere,
  };
}

function toListItem(info: SessionInfo): SessionListItem {
  const { createdAt, lastMessageSnippet: _unused, ...meta } = sessionMeta.parse(info._meta ?? {});
  return {
    ...meta,
    id: info.sessionId,
    name: info.title ?? '',
    workingDir: info.cwd,
    updatedAt: info.updatedAt ?? '',
    createdAt: createdAt ?? info.updatedAt ?? '',
  };
}

function toLoadMeta({ _meta, modes }: SessionLoadResponse): SessionLoadMeta {
  const meta = loadMeta.parse(_meta ?? {});
  const mode = modes?.currentModeId;
  return isSessionMode(mode) ? { ...meta, mode } : meta;
}

const isSessionMode = (mode: unknown): mode is SessionMode =>
  mode === 'auto' || mode === 'approve' || mode === 'smart_approve';

async function fetchSessionInfo(sessionId: string): Promise<SessionInfo> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.sessionInfo_unstable({ sessionId })).session;
}

async function request<Answer>(
  method: string,
  record: z.ZodType<Answer>,
  params: object,
): Promise<Answer> {
  const { connection } = await getAcpClient();
  return checkAnswer(method, record, await connection.agent.request<unknown>(method, params));
}

export function getSessionDisplayName({ name, user_set_name, recipe: ran }: Session): string {
  return (!user_set_name && ran?.title) || name;
}
