/*
 * Switches the access of sessions on a started agent server and reads back the mode, the
 * extensions and the tools. The tests share that server and its configured extension, but each
 * creates a session of its own, so marks and modes do not mix. A rule for a tool is not tied to a
 * session, so the test that sets one has to lift it again.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { REVIEW, applyComposerAccess, currentPolicy, verifyComposerAccess } from './accessMode.ts';
import { isAsk } from './askOnly.ts';
import { acpChatController } from '../conversation/chatController.ts';
import { acpChatSessionActions, acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { acpForkSession } from '../session/sessions.ts';
import { addConfigExtension, getSessionExtensions } from '../extensions/extensions.ts';
import type { ExtensionConfig } from '../extensions/extensions.ts';
import { listTools, setToolPermissions } from '../extensions/tools.ts';

const developer: ExtensionConfig = {
  type: 'builtin',
  name: 'developer',
  description: 'Files and commands',
};

let server: TestAgentServer;

beforeAll(async () => {
  server = await startAgentServer();
  // Set before the extension is configured, so that the connection leads to the test server.
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
  await addConfigExtension(developer, true);
});
afterAll(() => server.stop());

/**
 * Sorted because extensions that are brought back may come in another order than before.
 */
const extensionNames = async (sessionId: string) =>
  (await getSessionExtensions(sessionId)).map(({ name }) => name).sort();

test('questions only leaves no tool, and leaving it brings the extensions back', async () => {
  const session = await acpChatController.createSession(server.workingDir, undefined, {});
  const { id } = session;
  const before = await extensionNames(id);
  expect(before).toContain('developer');

  await applyComposerAccess(session, { ask: true, approval: 'auto' });
  expect({
    ask: isAsk(id),
    extensions: await extensionNames(id),
    tools: await listTools(id),
  }).toEqual({ ask: true, extensions: [], tools: [] });
  // This throws if any extension or tool is left, so resolving is the whole check.
  await verifyComposerAccess(id);

  await applyComposerAccess(session, { ask: false, approval: 'smart_approve' });
  // The configuration has not changed since, so the stored fingerprints still match and the same
  // names return.
  expect(await extensionNames(id)).toEqual(before);
  expect(currentPolicy(id, acpChatSessionStore.getSnapshot(id)?.session?.nimbrel_mode)).toEqual({
    ask: false,
    approval: 'smart_approve',
  });
});

test('a copy of a chat for questions only is one as well, and gets its extensions back', async () => {
  const session = await acpChatController.createSession(server.workingDir, undefined, {});
  const before = await extensionNames(session.id);
  await applyComposerAccess(session, { ask: true, approval: 'approve' });
  const id = await acpForkSession(session.id);
  await acpChatController.loadSession(id);
  expect([isAsk(id), await extensionNames(id)]).toEqual([true, []]);
  // Marks are stored by session id: leaving the mode in the copy must not touch the original.
  await applyComposerAccess(acpChatSessionStore.getSnapshot(id)!.session!, REVIEW);
  expect([isAsk(id), isAsk(session.id), await extensionNames(id)]).toEqual([false, true, before]);
});

test('full access is refused while a tool must be asked about, and falls back to review', async () => {
  const session = await acpChatController.createSession(server.workingDir, undefined, {});
  const { id } = session;
  const full = { ask: false, approval: 'auto' } as const;
  // Read from the store each time, since a switch stores a new session object and leaves `session`
  // as it was.
  const mode = () => acpChatSessionStore.getSnapshot(id)?.session?.nimbrel_mode;
  const toolName = (await listTools(id))[0]?.name ?? '';

  await applyComposerAccess(session, full);
  expect(currentPolicy(id, mode())).toEqual(full);
  await setToolPermissions([{ toolName, permission: 'ask_before' }]);
  // The check of the tools fails inside and is swallowed; the session loses full access and
  // 'approve' is sent instead.
  await verifyComposerAccess(id);
  expect({ mode: mode(), policy: currentPolicy(id, mode()) }).toEqual({
    mode: 'approve',
    policy: REVIEW,
  });
  // Here the failure does reach the caller, after the mode has been put back to 'approve'.
  await expect(applyComposerAccess(session, full)).rejects.toThrow('无法启用完全访问');
  expect(mode()).toBe('approve');
  await setToolPermissions([{ toolName, permission: 'always_allow' }]);
});

test('a session at work is not switched, and a switch holds back messages', async () => {
  const session = await acpChatController.createSession(server.workingDir, undefined, {});
  acpChatSessionActions.setChatState(session.id, 'streaming');
  await expect(applyComposerAccess(session, REVIEW)).rejects.toThrow(
    '请等当前任务完成再切换模式。',
  );

  acpChatSessionActions.setChatState(session.id, 'idle');
  // Not awaited on purpose: the session is marked as switching before the first await inside, so
  // the next line already meets the mark.
  const switching = applyComposerAccess(session, REVIEW);
  await expect(verifyComposerAccess(session.id)).rejects.toThrow('正在切换访问权限，请稍后发送。');
  await switching;
  await verifyComposerAccess(session.id);
});
