import { getAcpClient } from '../connection/acpConnection.ts';
import { appEvents, sendAppEvent } from '../appEvents.ts';
import { acpChatSessionActions, acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import type { ExtensionConfig } from '../extensions/extensions.ts';
import {
  addSessionExtension,
  extensionConfigToNimbrelExtension,
  getConfiguredExtensions,
  getSessionExtensions,
  removeSessionExtension,
} from '../extensions/extensions.ts';
import { isBusy } from '../conversation/promptAttempts.ts';
import { extensionsGivenUp, isAsk, markAsk, unmarkAsk } from './askOnly.ts';
import { forgetAllowedOperations } from './permissions.ts';
import type { Session, SessionMode } from '../session/sessions.ts';
import { listTools } from '../extensions/tools.ts';

export interface ComposerAccessPolicy {
  /** Questions only: the session has no extension and no tool. */
  readonly ask: boolean;
  readonly approval: SessionMode;
}

/** The default: the agent asks before it acts. */
export const REVIEW: ComposerAccessPolicy = { ask: false, approval: 'approve' };

const switching = new Set<string>();
/** Sessions whose tools all run without a question, as checked in this window. */
const fullAccess = new Set<string>();
/** Sessions that were found at work with full access, which another window or a reload left. */
const inherited = new Set<string>();
/** Sessions whose last switch failed so badly that nobody knows their mode. */
const unverified = new Set<string>();

export function currentPolicy(sessionId?: string, mode?: string | null): ComposerAccessPolicy {
  if (sessionId && isAsk(sessionId)) return { ask: true, approval: 'approve' };
  if (mode === 'auto' && sessionId && fullAccess.has(sessionId)) {
    return { ask: false, approval: 'auto' };
  }
  return mode === 'smart_approve' ? { ask: false, approval: 'smart_approve' } : REVIEW;
}

/**
 * Takes back what the former account allowed. A turn that runs goes on, and asks from its next call
 * on. Where the next account has allowed it as well, its chats get it from there.
 */
export async function takeBackAccess(): Promise<void> {
  forgetAllowedOperations();
  const sessionIds = new Set([...fullAccess, ...inherited]);
  fullAccess.clear();
  inherited.clear();
  await Promise.all([...sessionIds].map(backToReview));
}

/**
 * Takes full access from a session as it was stored: nobody who uses this window has allowed it,
 * and pages or a call would act by it before the first message is sent.
 */
export async function endStoredFullAccess({ id, nimbrel_mode, session_type }: Session) {
  if (nimbrel_mode !== 'auto' || fullAccess.has(id)) return;
  if (!acpChatSessionStore.getSnapshot(id)?.activeRunId) await backToReview(id);
  // A scheduled run belongs to the computer, whoever is signed in.
  else if (session_type !== 'scheduled') inherited.add(id);
}

async function backToReview(sessionId: string): Promise<void> {
  const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
  if (session && session.nimbrel_mode !== 'auto') return;
  try {
    await setSessionMode(sessionId, 'approve');
    if (session) setSessionModeMetadata(session, 'approve');
  } catch (error) {
    // Often another window works in it. The next message here sets it before it is sent.
    inherited.add(sessionId);
    console.error('Failed to end the full access of a session:', error);
  }
}

async function setSessionMode(sessionId: string, modeId: SessionMode): Promise<void> {
  const { connection } = await getAcpClient();
  await connection.agent.request('session/set_mode', { sessionId, modeId });
}

/** When a step fails the session asks before every action again, and the failure is passed on. */
export async function applyComposerAccess(
  session: Session,
  policy: ComposerAccessPolicy,
  extraExtensions: readonly ExtensionConfig[] = [],
): Promise<Session> {
  const { id } = session;
  const cancelling = acpChatSessionStore.getSnapshot(id)?.pendingCancelPromptAttemptId;
  if (cancelling) {
    await acpChatSessionActions.waitForPromptCancellation(id, cancelling);
    if (!acpChatSessionStore.getSnapshot(id)?.session) {
      throw new Error('会话已关闭，请重新打开。');
    }
  }
  const snapshot = acpChatSessionStore.getSnapshot(id);
  if (switching.has(id) || (snapshot && isBusy(snapshot)))
    throw new Error('请等当前任务完成再切换模式。');

  const changesExtensions = policy.ask || isAsk(id);
  switching.add(id);
  fullAccess.delete(id);
  unverified.add(id);
  try {
    const mode = await switchAccess(id, policy, extraExtensions);
    const updated = setSessionModeMetadata(session, mode);
    unverified.delete(id);
    return updated;
  } catch (error) {
    fullAccess.delete(id);
    await setSessionMode(id, 'approve');
    setSessionModeMetadata(session, 'approve');
    unverified.delete(id);
    throw error;
  } finally {
    switching.delete(id);
    if (changesExtensions) sendAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, { sessionId: id });
  }
}

async function switchAccess(
  sessionId: string,
  { ask, approval }: ComposerAccessPolicy,
  extraExtensions: readonly ExtensionConfig[],
): Promise<SessionMode> {
  const target = ask ? 'approve' : approval;
  const wasAsk = isAsk(sessionId);
  if (ask || wasAsk) {
    // Extensions come and go only while every action is asked about.
    await setSessionMode(sessionId, 'approve');
    await (ask ? enterAskOnly(sessionId, extraExtensions) : leaveAskOnly(sessionId));
  }
  if (!(ask || wasAsk) || target !== 'approve') await setSessionMode(sessionId, target);
  if (target === 'auto') {
    await assertFullAccessAllowed(sessionId);
    fullAccess.add(sessionId);
  }
  return target;
}

/** Sees to it before each message that the session has the access its screen shows. */
export async function verifyComposerAccess(sessionId: string): Promise<void> {
  if (switching.has(sessionId)) throw new Error('正在切换访问权限，请稍后发送。');
  if (unverified.has(sessionId)) throw new Error('访问状态未核实，请重新选择访问权限。');
  if (isAsk(sessionId)) {
    await setSessionMode(sessionId, 'approve');
    await verifyNoExtensions(sessionId);
    return;
  }
  const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
  if (!session) return;
  if (currentPolicy(sessionId, session.nimbrel_mode).approval === 'auto') {
    await assertFullAccessAllowed(sessionId).catch(() => fullAccess.delete(sessionId));
  }
  const { approval } = currentPolicy(sessionId, session.nimbrel_mode);
  // The mode is sent even if this window has changed nothing: another one may have.
  await setSessionMode(sessionId, approval);
  if (approval !== session.nimbrel_mode) setSessionModeMetadata(session, approval);
}

function setSessionModeMetadata(session: Session, mode: SessionMode): Session {
  const known = acpChatSessionStore.getSnapshot(session.id)?.session;
  const updated = { ...session, ...known, nimbrel_mode: mode };
  acpChatSessionActions.setSessionMetadata(session.id, updated);
  return updated;
}

async function enterAskOnly(
  sessionId: string,
  extraExtensions: readonly ExtensionConfig[],
): Promise<void> {
  const extensions = await getSessionExtensions(sessionId);
  const fingerprints = await Promise.all(
    [...extensions, ...extraExtensions].map(extensionFingerprint),
  );
  markAsk(sessionId, fingerprints);
  for (const { extensionKey } of extensions) await removeSessionExtension(sessionId, extensionKey);
  await verifyNoExtensions(sessionId);
}

/** Brings back the extensions that are still configured as they were. */
async function leaveAskOnly(sessionId: string): Promise<void> {
  const fingerprints = extensionsGivenUp(sessionId);
  if (fingerprints.size > 0) {
    const names = new Set((await getSessionExtensions(sessionId)).map(({ name }) => name));
    for (const extension of (await getConfiguredExtensions()).extensions) {
      if (names.has(extension.name)) continue;
      if (!fingerprints.has(await extensionFingerprint(extension))) continue;
      await addSessionExtension(sessionId, extension);
      names.add(extension.name);
    }
  }
  unmarkAsk(sessionId);
}

async function extensionFingerprint(extension: ExtensionConfig): Promise<string> {
  const record = new TextEncoder().encode(
    JSON.stringify(extensionConfigToNimbrelExtension(extension)),
  );
  return new Uint8Array(await crypto.subtle.digest('SHA-256', record)).join('.');
}

async function verifyNoExtensions(sessionId: string): Promise<void> {
  const extensions = await getSessionExtensions(sessionId);
  if (extensions.length > 0 || (await listTools(sessionId)).length > 0) {
    throw new Error('仅问答仍有扩展，请检查扩展后重试。');
  }
}

/** A tool has a rule of its own, which full access would pass over. */
export class FullAccessRefusedError extends Error {}

async function assertFullAccessAllowed(sessionId: string): Promise<void> {
  const tools = await listTools(sessionId);
  if (tools.some(({ permission }) => permission && permission !== 'always_allow')) {
    throw new FullAccessRefusedError('当前扩展含必须审核或已禁用的工具，无法启用完全访问。');
  }
}
