/*
 * Exercises the real start, stop, mute and end handling against a fake agent, fake media and a
 * bare EventTarget as the document. The mocks hand the callbacks they receive to hoisted objects,
 * through which a test plays the agent or a failing device. Order is steered by when the start
 * promise resolves. The module under test holds a single conversation in module state, so each
 * test first has to see the former one ended.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LiveVoiceEnded } from '../../agent/connection/agentRequests.ts';

/** The agent, whose answers the tests give, and the ends that it tells. */
const agent = vi.hoisted(() => ({
  start: Promise.withResolvers<{ interactionId: string; answerSdp: string }>(),
  stopped: [] as string[],
  reconnect: (_isReconnecting: boolean): void => undefined,
  tell: (_ended: LiveVoiceEnded): void => undefined,
}));
// Vitest lifts vi.mock above the imports, so the factories can rely only on objects that
// vi.hoisted has made by then.
vi.mock('../../agent/connection/acpConnection.ts', () => ({
  isAcpReconnecting: () => false,
  subscribeAcpReconnecting: (listener: typeof agent.reconnect) => {
    agent.reconnect = listener;
    return () => undefined;
  },
  askAgent: (_failure: string, ask: (nimbrel: object) => unknown) =>
    ask({
      // Looks up the promise at call time, because beforeEach replaces it for each test.
      sessionLiveVoiceStart_unstable: () => agent.start.promise,
      sessionLiveVoiceStop_unstable: async ({ interactionId }: { interactionId: string }) =>
        void agent.stopped.push(interactionId),
    }),
}));
vi.mock('../../agent/connection/agentRequests.ts', () => ({
  subscribeLiveVoiceEnded: (listener: typeof agent.tell) => {
    agent.tell = listener;
    return () => undefined;
  },
}));
const media = vi.hoisted(() => ({ applied: 0, muted: [] as boolean[], fail: () => undefined }));
vi.mock('./liveVoiceMedia.ts', () => ({
  LiveVoiceMedia: class {
    constructor(onFailure: () => undefined) {
      media.fail = onFailure;
    }
    createOffer = async () => 'offer';
    applyAnswer = async () => void (media.applied += 1);
    setMuted = (isMuted: boolean) => void media.muted.push(isMuted);
    sendCommentary = () => undefined;
    teardown = () => undefined;
  },
}));

const page = Object.assign(new EventTarget(), { hidden: false });
vi.stubGlobal('document', page);
const { followLiveVoice, liveVoiceState, startLiveVoice, stopLiveVoice, toggleLiveVoiceMute } =
  await import('./liveVoice.ts');

const answer = () => agent.start.resolve({ interactionId: 'call', answerSdp: 'answer' });
const phase = () => liveVoiceState.get().phase;

let unfollow = () => {};
beforeEach(async () => {
  unfollow();
  // Unfollowing also stops a conversation, which may take several asynchronous steps. It must come
  // to rest before the fakes are replaced, or its late hang-up would be recorded in the next test.
  await vi.waitFor(() => expect(['idle', 'error']).toContain(phase()), 45_000);
  unfollow = followLiveVoice();
  agent.start = Promise.withResolvers();
  Object.assign(agent, { stopped: [] });
  Object.assign(media, { applied: 0, muted: [] });
  liveVoiceState.set({ sessionId: null, phase: 'idle', muted: false });
});

test('a call that is stopped before the agent has answered is hung up as soon as it has', async () => {
  const starting = startLiveVoice('s1');
  // One microtask lets the start get past createOffer and send its request. Without it, the stop
  // would find no request under way and go straight to 'idle', never showing 'stopping'.
  await Promise.resolve();
  await stopLiveVoice();
  expect([phase(), agent.stopped]).toEqual(['stopping', []]);
  answer();
  await starting;
  expect([phase(), agent.stopped, media.applied]).toEqual(['idle', ['call'], 0]);
});

test('an end that overtakes the start counts', async () => {
  const starting = startLiveVoice('s1');
  await Promise.resolve();
  const sessionUpdate = 'live_voice_interaction_ended';
  const update = { sessionUpdate, interactionId: 'call', outcome: 'failed' } as const;
  agent.tell({ sessionId: 's1', update });
  // The start has no interaction id yet, so the end is only remembered under 'call' and takes
  // effect once the answer brings the same id.
  expect(phase()).toBe('connecting');
  answer();
  await starting;
  expect([phase(), media.applied]).toEqual(['error', 0]);
});

test('the microphone is open only while the window is seen; its loss ends the call', async () => {
  answer();
  toggleLiveVoiceMute();
  await startLiveVoice('s1');
  await startLiveVoice('s2');
  for (const hidden of [true, false]) {
    page.hidden = hidden;
    page.dispatchEvent(new Event('visibilitychange'));
  }
  toggleLiveVoiceMute();
  // In order: going live opens the microphone, hiding mutes it, showing opens it again, and the
  // last toggle mutes it. The toggle before the start left no trace, and the start for 's2' was
  // ignored.
  expect(media.muted).toEqual([false, true, false, true]);
  expect(liveVoiceState.get()).toEqual({ sessionId: 's1', phase: 'live', muted: true });
  media.fail();
  await expect.poll(phase).toBe('error');
  expect(agent.stopped).toEqual(['call']);
});

test('a call that nobody sees for minutes is hung up', async () => {
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    page.hidden = false;
  });
  answer();
  await startLiveVoice('s1');
  page.hidden = true;
  page.dispatchEvent(new Event('visibilitychange'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(phase()).toBe('live');
  // Eleven minutes hidden in total, past the limit of five; the first minute alone was not enough.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect([phase(), agent.stopped]).toEqual(['idle', ['call']]);
});

test('a lost connection to the agent ends the call without a word', async () => {
  answer();
  await startLiveVoice('s1');
  agent.reconnect(true);
  // The end is immediate and the agent gets no stop request, as the connection that would carry it
  // is gone.
  expect([phase(), agent.stopped]).toEqual(['idle', []]);
});
