/**
 * What a streamed chunk costs in a short and in a long conversation, and how long a long one takes
 * to load. Prints one JSON line for each figure.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import { createChatSessionStore } from '../../renderer/agent/conversation/chatSessionStore.ts';
import type { Session } from '../../renderer/agent/session/sessions.ts';
import { median, report } from '../measures.ts';

const LENGTHS = [10, 1_000, 5_000];
const FRAMES = 200;
const CHUNKS_PER_FRAME = 10;
const ROUNDS = 200;

interface Cost {
  readonly chunk: number;
  readonly frame: number;
}

const session: Session = {
  id: 's',
  name: '',
  working_dir: '/',
  created_at: '',
  updated_at: '',
  message_count: 0,
  extension_data: {},
  model_config: null,
};

function chunk(role: 'user' | 'agent', messageId: string, text: string): SessionNotification {
  return {
    sessionId: 's',
    update: {
      sessionUpdate: `${role}_message_chunk`,
      messageId,
      content: { type: 'text', text },
      _meta: { nimbrel: { messageId, created: 1_790_000_000 } },
    },
  };
}

function loadConversation(length: number) {
  const { store, actions } = createChatSessionStore();
  actions.startSessionLoad('s');
  for (let index = 0; index < length; index++) {
    const role = index % 2 ? 'agent' : 'user';
    actions.applyAcpSessionNotification(chunk(role, `m${index}`, `Message ${index}. `.repeat(20)));
  }
  actions.finishSessionLoad('s', session);
  return { store, actions };
}

/** Microseconds for each chunk, and for a screen to read the conversation once a frame. */
function measureAnswer({ store, actions }: ReturnType<typeof loadConversation>): Cost {
  const before = store.getSnapshot('s')?.messages ?? [];
  const notification = chunk('agent', 'answer', 'word ');
  const total = { chunk: 0, frame: 0 };
  actions.startPromptAttempt('s', 'attempt');
  for (let frame = 0; frame < FRAMES; frame++) {
    const start = performance.now();
    for (let index = 0; index < CHUNKS_PER_FRAME; index++) {
      actions.applyAcpSessionNotification(notification);
    }
    const drawn = performance.now();
    const part = store.getSnapshot('s')?.messages.at(-1)?.content[0];
    // Reading a character joins the pieces of a text, as drawing it would.
    if (part?.type !== 'text' || part.text.charAt(part.text.length - 1) !== ' ') {
      throw new Error('The answer is missing');
    }
    total.chunk += drawn - start;
    total.frame += performance.now() - drawn;
  }
  actions.finishPromptAttemptIfCurrent('s', 'attempt');
  actions.setMessages('s', before);
  return {
    chunk: (total.chunk * 1_000) / (FRAMES * CHUNKS_PER_FRAME),
    frame: (total.frame * 1_000) / FRAMES,
  };
}

const conversations = LENGTHS.map(loadConversation);
const costs = LENGTHS.map((): Cost[] => []);
// The first rounds warm the code up; taking turns spreads what else the machine does.
for (let round = -50; round < ROUNDS; round++) {
  for (const [index, conversation] of conversations.entries()) {
    const cost = measureAnswer(conversation);
    if (round >= 0) costs[index]?.push(cost);
  }
}
const chunkCosts = costs.map((rounds) => median(rounds.map((cost) => cost.chunk)));
const frameCosts = costs.map((rounds) => median(rounds.map((cost) => cost.frame)));
for (const [index, length] of LENGTHS.entries()) {
  report(`chunk at ${length} messages`, chunkCosts[index] ?? NaN, 'µs');
  report(`reading a frame at ${length} messages`, frameCosts[index] ?? NaN, 'µs');
}
report(
  'chunk at 5000 to 10 messages',
  (chunkCosts.at(-1) ?? NaN) / (chunkCosts[0] ?? NaN),
  'ratio',
  { goal: 1.2 },
);

const loads = Array.from({ length: 9 }, () => {
  const start = performance.now();
  const { store } = loadConversation(5_000);
  if (store.getSnapshot('s')?.messages.length !== 5_000) throw new Error('Messages are missing');
  return performance.now() - start;
});
report('loading 5000 messages', median(loads), 'ms');
