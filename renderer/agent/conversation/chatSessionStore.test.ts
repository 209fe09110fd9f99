/*
 * Drives the chat session store with the notifications an agent would send and checks the
 * snapshots that come out. Each test builds a store of its own, so nothing carries over from one
 * to the next. Actions change the state of one session and publish a snapshot; the tests read it
 * through the store, through a listener, or through the feeds that thin out the updates for
 * screens. Frames and timers are run by hand where timing matters, so the number of draws is
 * exact.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createChatSessionStore } from './chatSessionStore.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';
import { createUserMessage } from '../message.ts';
import { createScreenFeeds, pausing } from './screenFeed.ts';
import type { Session } from '../session/sessions.ts';

const session: Session = {
  id: 's',
  name: 'A chat',
  working_dir: '/w',
  created_at: '',
  updated_at: '',
  message_count: 0,
  extension_data: {},
  model_config: null,
};

/**
 * Every chunk has the message id 'm', so chunks sent one after another grow a single message:
 * 'Hel' and 'lo' become 'Hello'.
 */
const said = (text: string): SessionNotification => ({
  sessionId: 's',
  update: { sessionUpdate: 'agent_message_chunk', messageId: 'm', content: { type: 'text', text } },
});
/**
 * An id says that a run is going on, null that it has ended.
 */
const runs = (activeRunId: string | null): SessionNotification => ({
  sessionId: 's',
  update: { sessionUpdate: 'session_info_update', _meta: { nimbrel: { activeRunId } } },
});
/**
 * The tool call id 't' comes back in two forms below: the message 'acp_permission_t' and the
 * pending request 'permission:t'.
 */
const question = {
  generation: 'one',
  request: { sessionId: 's', toolCall: { toolCallId: 't', title: 'ls' }, options: [] },
};

/**
 * The subscription makes 's' a followed session, but creates no state for it: `now` throws until
 * the first action has published a snapshot.
 */
function openChat() {
  const { store, actions } = createChatSessionStore();
  const seen: AcpChatSessionSnapshot[] = [];
  store.subscribe('s', (snapshot) => seen.push(snapshot));
  const now = () => {
    const snapshot = store.getSnapshot('s');
    if (!snapshot) throw new Error('No such session');
    return snapshot;
  };
  return { store, actions, seen, now };
}

test('a conversation is loaded in silence and appears at once, with its open question', () => {
  const { actions, seen, now } = openChat();
  actions.startSessionLoad('s');
  for (const text of ['Hel', 'lo']) actions.applyAcpSessionNotification(said(text));
  // The one snapshot is that of the start. The chunks gather in the adapter and are not published
  // before the load is finished.
  expect(seen).toHaveLength(1);
  expect(now()).toMatchObject({ chatState: 'loadingConversation', messages: [] });
  // The question comes in the middle of the load and has to outlast it: an open question decides
  // the chat state at the end, ahead of a running turn or idleness.
  actions.applyPermissionRequest(question);
  actions.finishSessionLoad('s', session);
  expect(now()).toMatchObject({
    chatState: 'waitingForUserInput',
    session,
    messages: [{ content: [{ text: 'Hello' }] }, { id: 'acp_permission_t' }],
  });
  // Another load, as after a lost connection, leaves it on the screen.
  const { messages } = now();
  // Starting again clears the state but puts the old message list back, so the screen doesn't go
  // blank. The open question is dropped with the rest, which is why one message is left at the
  // end.
  actions.startSessionLoad('s');
  actions.applyAcpSessionNotification(said('Hello again'));
  expect(now()).toMatchObject({ chatState: 'loadingConversation', messages });
  actions.finishSessionLoad('s', session);
  expect(now()).toMatchObject({ messages: [{ content: [{ text: 'Hello again' }] }] });
});

test('a failed load leaves its reason, and the next one starts afresh', () => {
  const { actions, now } = openChat();
  actions.startSessionLoad('s');
  actions.applyAcpSessionNotification(said('Half'));
  // Unlike a new start, a failure doesn't put the old messages back. 'Half' goes too, or the next
  // load would yield 'HalfWhole'.
  actions.failSessionLoad('s', 'No such session');
  expect(now()).toMatchObject({
    chatState: 'idle',
    sessionLoadError: 'No such session',
    messages: [],
  });
  actions.startSessionLoad('s');
  actions.applyAcpSessionNotification(said('Whole'));
  actions.finishSessionLoad('s', session);
  expect(now()).toMatchObject({ messages: [{ content: [{ text: 'Whole' }] }] });
  expect(now().sessionLoadError).toBeUndefined();
});

test('a cancellation that could not be sent brings the turn back as it was', () => {
  const { actions, now } = openChat();
  actions.startPromptAttempt('s', 'attempt');
  actions.applyAcpSessionNotification(runs('r1'));
  actions.applyPermissionRequest(question);
  const before = now();
  actions.startPromptCancellation('s', 'attempt');
  // A run reported while the cancellation is pending must not revive the turn, nor replace 'r1' in
  // what is restored below.
  actions.applyAcpSessionNotification(runs('r2'));
  expect(now()).toMatchObject({
    chatState: 'idle',
    activePromptAttemptId: null,
    activeRunId: null,
    pendingCancelPromptAttemptId: 'attempt',
  });
  // The attempt is no longer the current one, so its late end changes nothing and reports false.
  expect(actions.finishPromptAttemptIfCurrent('s', 'attempt')).toBe(false);
  actions.restorePromptCancellation('s', 'attempt');
  expect(now()).toEqual(before);
  // The question is still open, so only its answer lets the turn go on.
  actions.resolveUserInputRequest('s', 'permission:other');
  expect(now().chatState).toBe('waitingForUserInput');
  actions.resolveUserInputRequest('s', 'permission:t');
  expect(now().chatState).toBe('streaming');
});

test('a turn of the agent is followed to its end, one of this window ends with its request only', () => {
  const { actions, now } = openChat();
  const follow = (runId: string | null) => {
    actions.applyAcpSessionNotification(runs(runId));
    const { chatState, activePromptAttemptId, activeRunId } = now();
    return [chatState, activePromptAttemptId, activeRunId];
  };
  // A run that nobody here started gets an attempt id made from its run id. One that begins with
  // 'resume_' goes without the 'agent:' part.
  expect(follow('r1')).toEqual(['streaming', 'restored:agent:r1', 'r1']);
  expect(follow(null)).toEqual(['idle', null, null]);
  expect(follow('resume_r1')).toEqual(['streaming', 'restored:resume_r1', 'resume_r1']);
  expect(follow(null)).toEqual(['idle', null, null]);
  actions.startPromptAttempt('s', 'attempt');
  // With an attempt of this window the run id comes and goes, but the turn stays 'streaming' under
  // its own attempt id.
  expect(follow('resume_r2')).toEqual(['streaming', 'attempt', 'resume_r2']);
  expect(follow(null)).toEqual(['streaming', 'attempt', null]);
});

test('the latest turn is that of another window until the agent has begun one for this window', () => {
  const { actions, now } = openChat();
  actions.startSessionLoad('s');
  actions.finishSessionLoad('s', { ...session, runs_elsewhere: true });
  // This attempt ends before any run was reported, so the mark stays. The run 'r1' further down is
  // what clears it.
  actions.startPromptAttempt('s', 'refused');
  actions.finishPromptAttemptIfCurrent('s', 'refused');
  expect(now().session?.runs_elsewhere).toBe(true);
  actions.startPromptAttempt('s', 'taken');
  actions.applyAcpSessionNotification(runs('r1'));
  expect(now().session?.runs_elsewhere).toBe(false);
});

test('a listener may act: everybody hears of each change once and in order', () => {
  const { store, actions } = createChatSessionStore();
  const heard: string[] = [];
  store.subscribe('s', ({ chatState }) => {
    heard.push(`first ${chatState}`);
    // This change happens while 'thinking' is still being delivered. Its snapshot has to queue, or
    // the second listener would hear 'streaming' before 'thinking'.
    if (chatState === 'thinking') actions.setChatState('s', 'streaming');
  });
  store.subscribe('s', ({ chatState }) => heard.push(`second ${chatState}`));
  actions.setChatState('s', 'thinking');
  expect(heard).toEqual([
    'first thinking',
    'second thinking',
    'first streaming',
    'second streaming',
  ]);
});

test('a screen draws a streamed answer once a frame, and its end at once', () => {
  const { store, actions } = createChatSessionStore();
  const frames: (() => void)[] = [];
  // Collects the requested frames instead of waiting for the screen; a draw happens when the test
  // calls one.
  const feeds = createScreenFeeds(store, (draw) => frames.push(draw));
  const screen = feeds.open('s');
  // The user's message takes index 0, so the streamed answer is found at index 1.
  actions.setMessages('s', [createUserMessage('Hi')]);
  actions.startPromptAttempt('s', 'attempt');
  const shown: unknown[] = [];
  const close = screen.subscribe(() => {
    const part = screen.getSnapshot()?.messages[1]?.content[0];
    shown.push(part?.type === 'text' && part.text);
  });
  for (const text of ['a', 'b', 'c']) actions.applyAcpSessionNotification(said(text));
  expect([shown, frames.length]).toEqual([[], 1]);
  frames[0]?.();
  // The end of the turn is drawn without waiting for a frame and brings 'd' along. The frame run
  // after it finds nothing new and adds no third entry.
  actions.applyAcpSessionNotification(said('d'));
  actions.finishPromptAttemptIfCurrent('s', 'attempt');
  frames[1]?.();
  expect(shown).toEqual(['abc', 'abcd']);
  close();
  actions.applyAcpSessionNotification(said('e'));
  expect(shown).toHaveLength(2);
  // With no subscriber left the feed gives the store's newest snapshot, 'e' included, not the last
  // one drawn.
  expect(screen.getSnapshot()).toBe(store.getSnapshot('s'));
});

test('what takes long to draw gets the first news at once, then the newest after each pause', () => {
  vi.useFakeTimers();
  // Runs even when an expectation fails, so later tests get the real clock back.
  onTestFinished(() => void vi.useRealTimers());
  const { store, actions } = createChatSessionStore();
  const say = (text: string) => actions.applyAcpSessionNotification(said(text));
  const feed = pausing(
    {
      // Wrapped in arrows because the store's methods read private fields through `this`, which a
      // bare method reference would lose.
      getSnapshot: () => store.getSnapshot('s'),
      subscribe: (listener) => store.subscribe('s', listener),
    },
    () => 50,
  );
  const textNow = () => {
    const part = feed.getSnapshot()?.messages[0]?.content[0];
    return part?.type === 'text' && part.text;
  };
  say('a');
  const drawn: unknown[] = [];
  const close = feed.subscribe(() => drawn.push(textNow()));
  for (const text of ['b', 'c', 'd']) say(text);
  // The text read from the feed stays at 'a' too: between draws it must agree with what was last
  // announced.
  expect([drawn, textNow()]).toEqual([['a'], 'a']);
  vi.advanceTimersByTime(400);
  expect(drawn).toEqual(['a', 'abcd']);
  // The pause is over, so 'e' is drawn at once. 'f' has to wait, and closing drops it.
  say('e');
  say('f');
  close();
  vi.advanceTimersByTime(400);
  expect(drawn).toEqual(['a', 'abcd', 'abcde']);
});

test('of the conversations that nobody shows only the last are kept, and those at work', () => {
  const { store, actions } = createChatSessionStore();
  store.subscribe('shown', () => undefined);
  const ids = ['shown', 'at work', ...Array.from({ length: 20 }, (_, index) => `left ${index}`)];
  for (const id of ids) {
    actions.finishSessionLoad(id, { ...session, id });
    if (id === 'at work') actions.startPromptAttempt(id, 'attempt');
  }
  const kept = ids.filter((id) => store.getSnapshot(id));
  // Eleven, not ten: room is made before a new session is added. Opening 'left 19' finds 'left 8'
  // to 'left 18' unseen, forgets 'left 8' and keeps ten, then adds itself.
  expect(kept).toEqual(['shown', 'at work', ...ids.slice(-11)]);
});
