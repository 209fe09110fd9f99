/*
 * Plays sequences of agent updates and store actions into a chat session store and checks the
 * messages that come out. Small builders make the steps, `play` feeds them in order to session
 * `s`, and `describe` flattens each message to one line, so that a table row can state a whole
 * conversation. The two tests at the end look at what those lines leave out: the full fields of a
 * tool step, and which objects stay identical from one snapshot to the next.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import { expect, test } from 'vitest';
import { createChatSessionStore } from './chatSessionStore.ts';
import type { Message, MessageContent } from '../message.ts';
import type { NimbrelSessionNotification } from '../records/notifications.ts';

type Update = SessionNotification['update'] | NimbrelSessionNotification['update'];
type Store = ReturnType<typeof createChatSessionStore>;
/**
 * A function stands for what does not come as a notification, such as starting an attempt, showing
 * a steered message or asking for permission.
 */
type Step = Update | ((actions: Store['actions']) => unknown);

const CREATED = 1_790_000_000;

/**
 * Without an id the `messageId` key is absent altogether, since spreading `undefined` adds
 * nothing. `meta` is spread last, so a case can add flags such as `steer` or replace `created`.
 */
function chunk(kind: 'user' | 'agent', id: string | undefined, text: string, meta = {}): Update {
  return {
    sessionUpdate: `${kind}_message_chunk`,
    content: { type: 'text', text },
    _meta: { nimbrel: { ...(id && { messageId: id }), created: CREATED, ...meta } },
  };
}
const said = (id: string | undefined, text: string, meta = {}) => chunk('agent', id, text, meta);
const thought = (id: string, text: string): Update => ({
  sessionUpdate: 'agent_thought_chunk',
  content: { type: 'text', text },
  _meta: { nimbrel: { messageId: id, created: CREATED } },
});
/**
 * The id stands on the update itself here, not under `_meta` as in the other builders. The image
 * must still find message `m`, even with a tool result in between.
 */
const image = (id: string): Update => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'image', data: 'AAAA', mimeType: 'image/png' },
  messageId: id,
});
const called = (id: string, toolCallId: string): Update => ({
  sessionUpdate: 'tool_call',
  toolCallId,
  title: 'ls',
  _meta: { nimbrel: { messageId: id, created: CREATED } },
});
/**
 * Names no message, only the call, so the result shows up as `user -`. `fields` comes last and can
 * turn the success into a failure with other content.
 */
const returned = (toolCallId: string, fields = {}): Update => ({
  sessionUpdate: 'tool_call_update',
  toolCallId,
  status: 'completed',
  content: [{ type: 'content', content: { type: 'text', text: 'a.txt' } }],
  ...fields,
});
const notice = (message: string): Update => ({
  sessionUpdate: 'status_message',
  status: { type: 'notice', message },
});
const usage = (messageId?: string): Update => ({
  sessionUpdate: 'message_usage',
  messageId,
  usage: { totalTokens: 7, isCompaction: false },
});
/**
 * `generation` tells two questions about the same call apart: a withdrawal that names `one` must
 * leave the card of `two` standing.
 */
const asked =
  (toolCallId: string, generation: string): Step =>
  (actions) =>
    actions.applyPermissionRequest({
      generation,
      request: { sessionId: 's', toolCall: { toolCallId, title: 'ls' }, options: [] },
    });
/**
 * Shows the message before the agent has confirmed it. The id must equal that of the user chunk
 * that confirms it, or the two would count as different messages.
 */
const steered =
  (id: string, text: string): Step =>
  (actions) =>
    actions.addPendingLocalSteerMessage('s', {
      id,
      role: 'user',
      created: CREATED,
      content: [{ type: 'text', text }],
      metadata: { userVisible: true, agentVisible: true, steer: true },
    });

/**
 * The compiler does not check this list against the type. A kind that is missing here would be
 * handed to the action for standard updates.
 */
function isOwnUpdate(update: Update): update is NimbrelSessionNotification['update'] {
  return ['usage_update', 'status_message', 'message_usage'].includes(update.sessionUpdate);
}

/**
 * Can be called again with the same store to continue the conversation, as the last test does.
 * Gives an empty list when the session has no snapshot.
 */
function play({ actions, store }: Store, steps: readonly Step[]): readonly Message[] {
  for (const step of steps) {
    // Functions go first, because `isOwnUpdate` reads a field that only updates have. What is left
    // after both checks is narrowed to the protocol's own update type.
    if (typeof step === 'function') step(actions);
    else if (isOwnUpdate(step)) {
      actions.applyAcpNimbrelSessionNotification({ sessionId: 's', update: step });
    } else actions.applyAcpSessionNotification({ sessionId: 's', update: step });
  }
  return store.getSnapshot('s')?.messages ?? [];
}

function describePart(part: MessageContent): string {
  switch (part.type) {
    case 'text':
      return part.text;
    case 'thinking':
      return `(${part.thinking})`;
    case 'toolRequest':
      return `call ${part.id}${part.metadata?.status === 'cancelled' ? ' cancelled' : ''}`;
    case 'toolResponse': {
      // Reads only the first content item. A result without a value, or one that starts with
      // something other than text, leaves the part after the colon empty.
      const [first] = part.toolResult.value?.content ?? [];
      return `result ${part.id}: ${first?.type === 'text' ? first.text : ''}`;
    }
    case 'actionRequired':
      return `card ${part.data.id}`;
    case 'systemNotification':
      return `notice ${part.msg}`;
    // Other kinds show just their type, which is enough to count them: a doubled image would read
    // `image | image`.
    default:
      return part.type;
  }
}

function describe({ role, id, content, metadata }: Message): string {
  // The id is left out for a message the agent does not see, so `assistant: notice x` differs from
  // `assistant -: Wait`, which the agent sees but which has no id.
  const name = metadata.agentVisible ? `${role} ${id ?? '-'}` : role;
  const tokens = metadata.usage ? ` [${metadata.usage.totalTokens} tokens]` : '';
  return `${name}: ${content.map(describePart).join(' | ')}${tokens}`;
}

// Each row holds a name, the steps and the expected lines. In the row where the agent never takes
// the steered message, `startPromptAttempt` makes `attempt` the active one, `steered` puts `u`
// among the pending ids, and finishing the attempt filters out messages with a pending id, so only
// `Done` is left. Where the confirming chunk comes first, the store already has `u` when `steered`
// runs, and the second copy is ignored.
test.each<[string, Step[], string[]]>([
  ['chunks grow one text', [said('m', 'Hel'), said('m', 'lo')], ['assistant m: Hello']],
  [
    'chunks without an id continue the last message, which takes an id that comes late',
    [said(undefined, 'Hel'), said(undefined, 'lo'), said('m', '!')],
    ['assistant m: Hello!'],
  ],
  [
    'chunks of two messages that arrive mixed stay apart',
    [said('m', 'a'), said('n', 'x'), said('m', 'b'), said('n', 'y')],
    ['assistant m: ab', 'assistant n: xy'],
  ],
  [
    'thoughts, text and calls keep their order',
    [thought('m', 'h'), thought('m', 'm'), said('m', 'Look'), called('m', 't'), said('m', 'more')],
    ['assistant m: (hm) | Look | call t | more'],
  ],
  [
    'a repeated call, result or image is shown once',
    [called('m', 't'), called('m', 't'), returned('t'), returned('t'), image('m'), image('m')],
    ['assistant m: call t | image', 'user -: result t: a.txt'],
  ],
  [
    'a result that comes after the next answer stands behind it',
    [called('m', 't'), called('m', 'u'), returned('u'), said('n', 'Done'), returned('t')],
    [
      'assistant m: call t | call u',
      'user -: result u: a.txt',
      'assistant n: Done',
      'user -: result t: a.txt',
    ],
  ],
  [
    'a failed call says why, or at least what failed',
    [
      called('m', 't'),
      returned('t', { status: 'failed', content: [], rawOutput: 'No such folder' }),
      called('m', 'u'),
      returned('u', { status: 'failed', content: [] }),
    ],
    ['assistant m: call t | call u', 'user -: result t: No such folder', 'user -: result u: ls'],
  ],
  [
    'a notice of a sub-agent is never continued',
    [said(undefined, 'Wait'), notice('Subagent 7 completed'), said(undefined, 'Done')],
    ['assistant -: Wait', 'assistant: notice Subagent 7 completed', 'assistant -: Done'],
  ],
  [
    'usage belongs to its message, else to the last answer',
    [said('m', 'a'), said('n', 'b'), notice('x'), usage('m'), usage('unknown')],
    ['assistant m: a [7 tokens]', 'assistant n: b [7 tokens]', 'assistant: notice x'],
  ],
  [
    'the placeholder of a cut answer goes away behind real text',
    [
      said('m', 'Half'),
      said('m', '(no output)', { outputTokenLimitReached: true, fallbackContent: true }),
    ],
    ['assistant m: Half'],
  ],
  [
    'a steered text takes the place of the one shown before',
    [
      steered('u', 'faster please'),
      chunk('user', 'u', 'faster ', { steer: true }),
      chunk('user', 'u', 'please', { steer: true }),
      said('m', 'Yes'),
    ],
    ['user u: faster please', 'assistant m: Yes'],
  ],
  [
    'a steered text stands where the agent took it: behind the results of the tools before it',
    [
      called('m', 't'),
      steered('u', 'faster'),
      returned('t'),
      chunk('user', 'u', 'faster', { steer: true }),
    ],
    ['assistant m: call t', 'user -: result t: a.txt', 'user u: faster'],
  ],
  [
    'a steered message that arrived before it was shown is not shown twice',
    [chunk('user', 'u', 'faster', { steer: true }), steered('u', 'faster')],
    ['user u: faster'],
  ],
  [
    'a steered message the agent never took goes when the turn ends',
    [
      (actions) => actions.startPromptAttempt('s', 'attempt'),
      steered('u', 'late'),
      said('m', 'Done'),
      (actions) => actions.finishPromptAttemptIfCurrent('s', 'attempt'),
    ],
    ['assistant m: Done'],
  ],
  [
    'a newer question for the same call replaces the older card, which can no longer withdraw it',
    [
      called('m', 't'),
      asked('t', 'one'),
      asked('t', 'two'),
      (actions) => actions.cancelPermissionRequest('s', 't', 'one'),
    ],
    ['assistant m: call t', 'assistant acp_permission_t: card t'],
  ],
  [
    'a withdrawn question takes its card along and marks the call',
    [called('m', 't'), asked('t', 'one'), (actions) => actions.cancelPermissionRequest('s', 't')],
    ['assistant m: call t cancelled'],
  ],
])('%s', (_name, steps, expected) => {
  // Every row gets its own store, since pending and confirmed ids would otherwise carry over.
  // Comparing whole arrays also catches extra messages and a wrong order.
  expect(play(createChatSessionStore(), steps).map(describe)).toEqual(expected);
});

test('a tool step carries everything its screens read', () => {
  // Spread into both the update and the expected `_meta`, which must come through unchanged. The
  // tool name also becomes the name of the call, while the title `ls` goes to the metadata.
  const names = { toolCall: { toolName: 'developer__shell', extensionName: 'developer' } };
  const [request, response] = play(createChatSessionStore(), [
    {
      sessionUpdate: 'tool_call',
      toolCallId: 't',
      title: 'ls',
      kind: 'execute',
      status: 'pending',
      rawInput: { command: 'ls' },
      _meta: { nimbrel: { messageId: 'm', created: CREATED, ...names } },
    },
    {
      sessionUpdate: 'tool_call_update',
      toolCallId: 't',
      status: 'completed',
      rawOutput: null,
      content: [
        {
          type: 'content',
          content: { type: 'text', text: 'a.txt', annotations: { audience: ['assistant'] } },
        },
        { type: 'diff', path: 'a.txt', newText: 'x' },
      ],
      _meta: {
        nimbrel: {
          created: CREATED,
          subagentSessionId: 'child',
          toolResultMeta: { ui: 'forged', kept: 1 },
          mcpApp: { resourceUri: 'ui://page', toolName: 'show' },
        },
      },
    },
  ]);
  const metadata = { userVisible: true, agentVisible: true };
  // `toEqual` fails on any additional field that is defined, so this pins the complete request.
  expect(request).toEqual({
    id: 'm',
    role: 'assistant',
    created: CREATED,
    metadata,
    content: [
      {
        type: 'toolRequest',
        id: 't',
        toolCall: {
          status: 'success',
          value: { name: 'developer__shell', arguments: { command: 'ls' } },
        },
        metadata: { title: 'ls', status: 'pending', extensionName: 'developer', kind: 'execute' },
        _meta: { nimbrel: { messageId: 'm', created: CREATED, ...names } },
      },
    ],
  });
  // `toMatchObject` lets objects have more fields than listed, but arrays must have the same
  // length. So the diff must be absent from the result's value and present in its metadata. The
  // `ui` from `mcpApp` wins over the one in `toolResultMeta`, whose `kept` passes through, and a
  // `null` output stays `null`.
  expect(response).toMatchObject({
    role: 'user',
    content: [
      {
        id: 't',
        toolResult: {
          status: 'success',
          value: {
            content: [{ type: 'text', text: 'a.txt', annotations: { audience: ['assistant'] } }],
            isError: false,
            structuredContent: null,
            _meta: {
              kept: 1,
              subagent_session_id: 'child',
              ui: { resourceUri: 'ui://page' },
              toolName: 'show',
            },
          },
        },
        metadata: {
          title: 'ls',
          status: 'completed',
          kind: 'execute',
          rawOutput: null,
          content: [{ type: 'content' }, { type: 'diff' }],
        },
      },
    ],
  });
});

test('a snapshot never changes, and what an update left alone stays the same object', () => {
  const chat = createChatSessionStore();
  const before = play(chat, [
    ...Array.from({ length: 200 }, (_, index) => said(`m${index}`, 'Text')),
    thought('last', 'hm'),
    said('last', 'Hel'),
  ]);
  // A deep copy, so a later change inside `before` would show as a difference between the two.
  const copy = structuredClone(before);
  // Continues the same store: `lo` grows the message at index 200, and a result whose call was
  // never announced still adds a message at index 201.
  const after = play(chat, [said('last', 'lo'), returned('t')]);
  expect(before).toEqual(copy);
  // Compares by identity, as equal copies would pass `toEqual` too. The 200 messages before the
  // growing one must be the very same objects.
  expect(after.slice(0, 200).every((message, index) => message === before[index])).toBe(true);
  // Within the changed message only the text part is replaced; the thought before it keeps its
  // object.
  expect(after[200]?.content[0]).toBe(before[200]?.content[0]);
  expect(after.slice(200).map(describe)).toEqual([
    'assistant last: (hm) | Hello',
    'user -: result t: a.txt',
  ]);
});
