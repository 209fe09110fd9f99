/*
 * Checks how an exported session becomes rows and a delivery, and how long the follower goes on
 * reading. The parser gets made-up exports directly; the follower gets them through a mocked
 * export call under fake timers. Job, task and result are shared pieces that the cases combine or
 * override.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { called, returned, said } from '../../../tests/delegationMessages.ts';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import type { Message } from '../../agent/message.ts';
import { acpExportSession } from '../../agent/session/sessions.ts';
import { followTranscript } from './followTranscript.ts';
import { parseSubagentTranscript } from './subagentTranscript.ts';

// Vitest hoists this call above the imports, so followTranscript already receives the mock.
vi.mock('../../agent/session/sessions.ts', () => ({ acpExportSession: vi.fn() }));
afterEach(() => vi.useRealTimers());

/**
 * Working and on its first attempt, so by default a follower keeps polling and one task in the
 * export is enough.
 */
const job: DelegationJob = {
  id: 'a',
  request: 'c',
  turn: 1,
  attempt: 1,
  state: '工作中',
  name: '',
  task: '',
};
/**
 * The extra fields are spread last and can therefore replace the matching id, parent or type.
 */
const exported = (conversation: Message[], more = {}) =>
  JSON.stringify({
    id: 'a',
    parent_session_id: 'p',
    session_type: 'sub_agent',
    conversation,
    ...more,
  });
const task = said('user', 'Subagent ID: a\n\nCheck');
/**
 * The successful hand-in comes before the text, which repeats the result as a record and has to be
 * unwrapped to 'Fine'.
 */
const result = [
  called('f', 'recipe__final_output'),
  returned('f', ''),
  said('assistant', '{"summary":"Fine"}'),
];

test('a transcript shows the task, the steps and the result, but nothing meant for the model alone', () => {
  // Seven hits exceed the limit of five. The first offset is 0, which must still appear as a
  // position.
  const hits = Array.from({ length: 7 }, (_, offset) => ({
    file: { name: 'Rules' },
    offset,
    text: 'Text',
  }));
  const hidden = {
    type: 'text',
    text: 'Hidden',
    annotations: { audience: ['assistant'] },
  } as const;
  // The shell step fails and returns only content meant for the assistant, so its row is expected
  // to be marked as failed and to have no detail.
  const steps = [
    called('k', 'orvane-knowledge__search'),
    returned('k', JSON.stringify({ hits })),
    called('s', 'developer__shell', { command: 'ls' }),
    returned('s', '', {
      content: [{ ...hidden, annotations: { audience: ['assistant'] } }],
      isError: true,
    }),
    said('assistant', 'Nearly'),
  ];
  const { rows, delivery } = parseSubagentTranscript(
    exported([task, ...steps, ...result]),
    'p',
    job,
  );
  expect(rows).toEqual([
    { kind: '任务', text: 'Check' },
    {
      kind: '操作',
      text: '知识中心 · 已读取 5 个片段',
      failed: false,
      detail: expect.stringMatching(/^Rules · 位置 0\nText\n\n/),
    },
    { kind: '操作', text: expect.stringContaining('ls'), failed: true },
    { kind: '回复', text: 'Nearly' },
    { kind: '结果', text: 'Fine' },
  ]);
  // The delivery holds whole messages and not rows, so its filtering needs a check of its own.
  expect(JSON.stringify(delivery)).not.toContain('Hidden');
});

test.each([
  { id: 'b' },
  { parent_session_id: 'q' },
  { session_type: 'user' },
  { conversation: null },
])('the export of another session is refused: %j', (other) => {
  expect(() => parseSubagentTranscript(exported([], other), 'p', job)).toThrow('会话不匹配');
});

test('a copy of the chat shows its sub-agents too', () => {
  // The parent field still names 'p'; only the list of copies connects the session with 'q'.
  const copied = exported([task], { extension_data: { parentCopies: ['q'] } });
  expect(parseSubagentTranscript(copied, 'q', job).rows).toHaveLength(1);
});

const working = exported([task]);
const done = exported([task, ...result]);
const RETRYING = '连接中断，正在重试…';
const GIVEN_UP = '暂时无法读取工作会话，点击右上角重试。';

// Each case gives a name, changes to the job, the exports in order of reading and the errors
// expected. An empty export fails to parse. A last export beyond the expected readings would add
// an entry if polling did not stop. In the second case the first export holds one task for attempt
// 2, so its result is taken as old and a second read follows.
test.each<[string, Partial<DelegationJob>, string[], string[]]>([
  [
    'goes on until the result is there',
    {},
    [working, '', working, done, done],
    ['', RETRYING, '', ''],
  ],
  [
    'does not take an old result for the new one',
    { attempt: 2 },
    [done, exported([task, ...result, task, ...result]), done],
    ['', ''],
  ],
  [
    'gives up after four failures in a row',
    {},
    ['', '', '', '', done],
    [RETRYING, RETRYING, RETRYING, GIVEN_UP],
  ],
  ['happens once for a job that has ended', { state: '已失败' }, [working, working], ['']],
])('reading %s', async (_, fields, exports, errors) => {
  vi.useFakeTimers();
  // Once the list is used up, further reads get '' and count as failures, so a follower that goes
  // on too long shows up in the errors.
  vi.mocked(acpExportSession).mockImplementation(async () => exports.shift() ?? '');
  const seen: string[] = [];
  followTranscript('p', { ...job, ...fields }, ({ error }) => seen.push(error));
  await vi.runAllTimersAsync();
  expect(seen).toEqual(errors);
});

test('closing the pane ends the reading, also in the middle of one', async () => {
  vi.useFakeTimers();
  vi.mocked(acpExportSession).mockResolvedValue(working);
  const show = vi.fn();
  // Stopped at once, while its export is still pending, so it must never call show.
  followTranscript('p', job, show)();
  const stop = followTranscript('p', job, show);
  // Long enough for the first reading to be shown, but short of the pause of 1800 ms, so the stop
  // has to cancel a waiting timer. Together the two followers show one reading.
  await vi.advanceTimersByTimeAsync(100);
  stop();
  await vi.runAllTimersAsync();
  expect(show).toHaveBeenCalledOnce();
});
