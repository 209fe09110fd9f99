import { expect, test } from 'vitest';
import { called, noticed, returned, said } from '../../../tests/delegationMessages.ts';
import type { Message } from '../message.ts';
import { type DelegationJob, parseDelegations } from './delegations.ts';

const prompt = said('user', 'Go');
const call = (id: string, input: object = { instructions: 'Check' }) =>
  called(id, 'summon__delegate', input);
const started = (id: string, child: string) =>
  returned(id, '', { _meta: { subagent_session_id: child } });
const asked: Message = {
  ...said('assistant', ''),
  content: [{ type: 'toolConfirmationRequest', id: 'c', toolName: 'delegate', arguments: {} }],
};
const steer: Message = { ...prompt, metadata: { ...prompt.metadata, steer: true } };
const secret = `sk-${'a1'.repeat(20)}`;

test.each<[string, Message[], boolean, Partial<DelegationJob>]>([
  ['is handed out', [], true, { state: '派发中', id: '', turn: 1 }],
  ['waits for leave', [asked], true, { state: '待授权' }],
  ['was stopped before it began', [asked], false, { state: '待同步' }],
  ['works', [started('c', 'a')], true, { state: '工作中', id: 'a' }],
  [
    'works on behind a message sent into the run',
    [started('c', 'a'), steer],
    true,
    { state: '工作中' },
  ],
  ['belongs to an earlier run', [started('c', 'a'), prompt], true, { state: '已结束' }],
  ['names no sound session', [started('c', '../a')], true, { state: '待同步', id: '' }],
  [
    'was refused',
    [returned('c', 'No.', { isError: true })],
    true,
    { state: '已失败', error: 'No.' },
  ],
  [
    'completed',
    [started('c', 'a'), noticed('Subagent a completed Two\nlines')],
    true,
    { state: '已完成', summary: 'Two\nlines' },
  ],
  [
    'failed',
    [started('c', 'a'), noticed('Subagent a failed: Why')],
    false,
    { state: '已失败', error: 'Why' },
  ],
  [
    'failed silently',
    [started('c', 'a'), noticed('Subagent a failed')],
    false,
    { error: '未返回结果' },
  ],
  [
    'is only said to have ended',
    [started('c', 'a'), said('assistant', 'Subagent a completed')],
    false,
    { state: '已结束' },
  ],
])('a job that %s', (_, rest, running, job) => {
  expect(parseDelegations([prompt, call('c'), ...rest], running).attempts.get('c')).toMatchObject(
    job,
  );
});

test.each([
  [{ instructions: '【分镜师】拆镜', name: 'other' }, '分镜师', '【分镜师】拆镜'],
  [{ name: '校对' }, '校对', '继续上次任务'],
  [{ instructions: '核对数字，再写摘要' }, '核对数字', '核对数字，再写摘要'],
  [{ instructions: 'x'.repeat(21) }, `${'x'.repeat(20)}…`, 'x'.repeat(21)],
])('the job of %j has a name and a task', (input, name, task) => {
  expect(parseDelegations([call('c', input)], true).attempts.get('c')).toMatchObject({
    name,
    task,
  });
});

test('a sub-recipe is a job too, with its parameters as the task', () => {
  const messages = [called('c', 'subrecipe__week_report', { shop: '徐汇店', token: secret })];
  expect(parseDelegations(messages, true).attempts.get('c')).toMatchObject({
    name: 'Week Report',
    task: '【Week Report】运行子工作流\nshop：徐汇店\ntoken：•••',
  });
});

test('a notice counts for the newest job of its sub-agent, and no secret is shown', () => {
  const unknown = noticed('Subagent b completed');
  const known = noticed(`Subagent a completed ${secret}`);
  const again = call('d', { instructions: secret });
  const { attempts, latest, notices } = parseDelegations(
    [prompt, call('c'), started('c', 'a'), prompt, again, started('d', 'a'), unknown, known],
    true,
  );
  expect([...attempts.values()]).toMatchObject([
    { attempt: 1, state: '已结束' },
    { attempt: 2, state: '已完成', turn: 2 },
  ]);
  expect(latest.get('a')).toBe(attempts.get('d'));
  expect([...notices]).toEqual([known]);
  expect(JSON.stringify(latest.get('a'))).not.toContain('a1a1a1a1');
});
