/*
 * Checks how permission questions are opened, answered, replaced and withdrawn. Most tests hand a
 * request straight to the handler, read the generation from the card in the chat store as a screen
 * would, and then compare the outcome that the agent receives. The last one runs a turn on a
 * started agent server and looks at the disk to see whether the command ran. Open questions and
 * permissions for a session live in module state that outlasts a test, so each case needs a
 * session id of its own.
 */
import { bridge } from '../../../tests/window.ts';
import type { PermissionOption, RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startAgentServer } from '../../../tests/agentServer.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import { acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { getToolConfirmationPart } from '../message.ts';
import type { PermissionDecision } from './permissions.ts';
import {
  answerPermissionRequest,
  cancelSessionPermissions,
  getPermissionRequestOptions,
  handlePermissionRequest,
} from './permissions.ts';
import { acpNewSession } from '../session/sessions.ts';

/**
 * The ids differ from the kinds, so an outcome shows that the option was looked up by its kind.
 * The first entry alone stands for an agent that offers nothing lasting.
 */
const options: PermissionOption[] = [
  { optionId: 'a1', name: 'Allow', kind: 'allow_once' },
  { optionId: 'a2', name: 'Always allow', kind: 'allow_always' },
  { optionId: 'r1', name: 'Deny', kind: 'reject_once' },
  { optionId: 'r2', name: 'Always deny', kind: 'reject_always' },
];

let sessions = 0;
const newSession = () => `session-${(sessions += 1)}`;

/**
 * The defaults meet every condition for allowing the operation for the session: a tool name,
 * filled arguments, no content and both allow options. A test overrides just the part it is about.
 */
function requestOf(
  sessionId: string,
  toolCall: Partial<RequestPermissionRequest['toolCall']> = {},
): RequestPermissionRequest {
  return {
    sessionId,
    options,
    toolCall: {
      toolCallId: 't1',
      title: 'ls',
      rawInput: { command: 'ls' },
      _meta: { nimbrel: { toolCall: { toolName: 'developer__shell' } } },
      ...toolCall,
    },
  };
}

/** The generation on the card that the chat shows for `toolCallId`. */
function shownGeneration(sessionId: string, toolCallId = 't1'): string | undefined {
  return (acpChatSessionStore.getSnapshot(sessionId)?.messages ?? [])
    .flatMap((message) => getToolConfirmationPart(message)?.data ?? [])
    .find(({ id }) => id === toolCallId)?.generation;
}

function decide(sessionId: string, decision: PermissionDecision, toolCallId = 't1'): boolean {
  // Without a card the generation is '', which matches no open question, so the answer is false.
  const generation = shownGeneration(sessionId, toolCallId) ?? '';
  return answerPermissionRequest(sessionId, toolCallId, generation, decision);
}

const selected = (optionId: string) => ({ outcome: { outcome: 'selected', optionId } });
const cancelled = { outcome: { outcome: 'cancelled' } };

// `allow_session` selects the same option as `allow_once`: the agent is told of a single
// permission, and the rest is remembered on this side.
test.each<[PermissionDecision, unknown]>([
  ['allow_once', selected('a1')],
  ['allow_session', selected('a1')],
  ['always_allow', selected('a2')],
  ['deny_once', selected('r1')],
  ['always_deny', selected('r2')],
  ['cancel', cancelled],
])('%s answers the agent once', async (decision, expected) => {
  const session = newSession();
  const answer = handlePermissionRequest(requestOf(session));
  // The handler registers the question before it returns, so the card can be read without waiting.
  const generation = shownGeneration(session) ?? '';
  const answered = [decide(session, decision)];
  // Same generation, other decision: the entry is gone after the first answer, so this one is
  // refused and cannot change the outcome.
  answered.push(answerPermissionRequest(session, 't1', generation, 'always_allow'));
  expect({ answer: await answer, answered }).toEqual({ answer: expected, answered: [true, false] });
});

test('a decision that the agent does not offer counts as cancelled', async () => {
  const session = newSession();
  // Only `allow_once` is offered, so the denial finds no option of its kind.
  const answer = handlePermissionRequest({ ...requestOf(session), options: options.slice(0, 1) });
  decide(session, 'deny_once');
  expect(await answer).toEqual(cancelled);
});

test('asked again about the same call, the older question is cancelled and its card is stale', async () => {
  const session = newSession();
  const first = handlePermissionRequest(requestOf(session));
  // Kept from the first card, because the second request puts a new generation under the same
  // call.
  const stale = shownGeneration(session) ?? '';
  const second = handlePermissionRequest(requestOf(session));
  expect(await first).toEqual(cancelled);
  expect(answerPermissionRequest(session, 't1', stale, 'allow_once')).toBe(false);
  expect(decide(session, 'deny_once')).toBe(true);
  expect(await second).toEqual(selected('r1'));
});

test('allowed for the session means the same operation only, and only until the user stops', async () => {
  const session = newSession();
  void handlePermissionRequest(requestOf(session));
  decide(session, 'allow_session');

  const again = requestOf(session, { toolCallId: 't2' });
  // Another call id, but the same folder, tool and arguments, so it is answered without a card.
  expect(await handlePermissionRequest(again)).toEqual(selected('a1'));
  const other = requestOf(session, { toolCallId: 't3', rawInput: { command: 'rm -r .' } });
  const answer = handlePermissionRequest(other);
  // Different arguments make a different scope, so a card appears and the promise stays open.
  expect(shownGeneration(session, 't3')).toBeDefined();
  cancelSessionPermissions(session);
  expect(await answer).toEqual(cancelled);
  // The operation that went through as 't2' is asked about again, because cancelling also forgot
  // what was allowed.
  void handlePermissionRequest({ ...again, toolCall: { ...again.toolCall, toolCallId: 't4' } });
  expect(shownGeneration(session, 't4')).toBeDefined();
});

// Each row breaks one condition for a scope and leaves the others met.
test.each<[string, RequestPermissionRequest]>([
  [
    'a warning about the call',
    requestOf(newSession(), {
      content: [{ type: 'content', content: { type: 'text', text: 'This deletes files' } }],
    }),
  ],
  ['no arguments to compare', requestOf(newSession(), { rawInput: {} })],
  ['no name of the tool', requestOf(newSession(), { _meta: null })],
  ['no lasting permission', { ...requestOf(newSession()), options: options.slice(0, 1) }],
])('with %s it cannot be allowed for the session', (_name, request) => {
  const { sessionId } = request;
  void handlePermissionRequest(request);
  const generation = shownGeneration(sessionId) ?? '';
  const shown = getPermissionRequestOptions(sessionId, 't1', generation);
  const answered = decide(sessionId, 'allow_session');
  expect({ allowSession: shown?.allowSession, answered }).toEqual({
    allowSession: false,
    answered: false,
  });
  // The refused decision left the question open, so it can still be answered.
  expect(decide(sessionId, 'cancel')).toBe(true);
});

test('the agent acts only as the user decides', async () => {
  const server = await startAgentServer();
  try {
    bridge.getAcpConnectionInfo = async () => server.connectionInfo;
    const { sessionId } = await acpNewSession(server.workingDir);
    const { connection } = await getAcpClient();
    const run = async (file: string, decision: PermissionDecision) => {
      // Not awaited here: the turn cannot end before the question it raises is answered below.
      const turn = connection.agent.request('session/prompt', {
        sessionId,
        prompt: [{ type: 'text', text: `运行 \`touch ${file}\`` }],
      });
      // Cards of earlier runs may still be among the messages, so only one whose generation is
      // still pending counts.
      const openQuestion = () =>
        (acpChatSessionStore.getSnapshot(sessionId)?.messages ?? [])
          .flatMap((message) => getToolConfirmationPart(message)?.data ?? [])
          .find(({ id, generation }) => getPermissionRequestOptions(sessionId, id, generation));
      await expect.poll(openQuestion).toBeDefined();
      decide(sessionId, decision, openQuestion()?.id);
      // The disk is read only after the turn has ended, otherwise a missing file would prove
      // nothing.
      await turn;
      return existsSync(join(server.workingDir, file));
    };
    // The runs follow one another in one session, so the denial must not carry over to the second
    // command.
    const created = [await run('denied', 'deny_once'), await run('allowed', 'allow_once')];
    expect(created).toEqual([false, true]);
  } finally {
    await server.stop();
  }
});
