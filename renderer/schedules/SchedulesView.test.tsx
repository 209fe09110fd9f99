import { MemoryRouter } from 'react-router';
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../tests/screen.tsx';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import * as service from './scheduleService.ts';
import { SchedulesView } from './SchedulesView.tsx';

vi.mock(import('./scheduleService.ts'), { spy: true });

let jobs: ScheduledJob[];
const change = (id: string, changes: Partial<ScheduledJob>) => {
  jobs = jobs.map((job) => (job.id === id ? { ...job, ...changes } : job));
};

beforeEach(() => {
  vi.resetAllMocks();
  jobs = ['sums', 'busy', 'mail', 'news'].map((id) => ({
    id,
    source: '',
    cron: '0 0 14 * * *',
    currentlyRunning: id === 'busy',
    paused: false,
  }));
  vi.mocked(service.listSchedules).mockImplementation(async () => jobs);
  bridge.orvaneGetProfile = async () => null;
  bridge.onAccessDefaultChanged = () => () => undefined;
});

const openScreen = () =>
  renderScreen(
    <MemoryRouter>
      <SchedulesView />
    </MemoryRouter>,
  );

test('chosen tasks are paused one after the other; a failure stops none of the others', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  let open = 0;
  vi.mocked(service.pauseSchedule).mockImplementation(async (id) => {
    expect(++open).toBe(1);
    await new Promise((resolve) => setTimeout(resolve, 20));
    open--;
    if (id === 'mail') throw new Error('The disk is full.');
    change(id, { paused: true });
  });
  const screen = await openScreen();
  await screen.getByRole('button', { name: '批量管理' }).click();
  await expect.element(screen.getByRole('checkbox', { name: '选择 busy' })).toBeDisabled();
  await screen.getByRole('button', { name: '全选' }).click();
  await expect.element(screen.getByRole('button', { name: '恢复' })).toBeDisabled();
  await screen.getByRole('button', { name: '暂停', exact: true }).click();
  await expect.element(screen.getByRole('button', { name: '已暂停 (2)' })).toBeVisible();
  await expect.element(screen.getByRole('switch', { name: '恢复 news' })).toBeEnabled();
  const asked = vi.mocked(service.pauseSchedule).mock.calls.flat();
  expect(asked).toEqual(['sums', 'mail', 'news']);
});

test('a refused action says why, and its task can be used again', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.mocked(service.pauseSchedule).mockRejectedValue(new Error('The disk is full.'));
  const screen = await openScreen();
  const toggle = screen.getByRole('switch', { name: '暂停 sums' });
  await toggle.click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The disk is full.');
  await expect.element(toggle).toBeEnabled();
  await expect.element(toggle).toHaveFocus();
});

test('who clears the hour and types 9 gets nine o’clock; a refused change keeps the form', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const update = vi.mocked(service.updateScheduleCron);
  update.mockImplementation(async () => jobs[0]!);
  update.mockRejectedValueOnce(new Error('The disk is full.'));
  const screen = await openScreen();
  await screen.getByRole('button', { name: '修改时间' }).first().click();
  await screen.getByRole('combobox', { name: 'AM / PM' }).click();
  await screen.getByRole('option', { name: 'AM' }).click();
  const hour = screen.getByRole('spinbutton', { name: 'Hour' });
  await hour.clear();
  await expect.element(hour).toHaveValue(null);
  await userEvent.type(hour, '9{Enter}');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The disk is full.');
  await expect.element(hour).toHaveValue(9);
  await screen.getByRole('button', { name: 'Update Schedule' }).click();
  await expect.element(hour).not.toBeInTheDocument();
  expect(update.mock.calls).toEqual(Array(2).fill(['sums', '0 0 9 * * *']));
});

test('a paused task says so, whatever else is wrong with it', async () => {
  change('mail', { paused: true, hasChanged: true });
  change('news', { hasChanged: true });
  const screen = await openScreen();
  const tile = (name: string) => screen.getByRole('listitem').filter({ hasText: name });
  await expect.element(tile('mail')).toHaveTextContent('已暂停，待确认');
  await expect.element(tile('news')).toHaveTextContent('子工作流有改动，待确认');
});

test('the list of runs names those that have failed', async () => {
  vi.mocked(service.listScheduleSessions).mockImplementation(async (id) => [
    { sessionId: id, cwd: '/', title: 'run', _meta: id === 'mail' ? { hasFailed: true } : {} },
  ]);
  const screen = await openScreen();
  await screen.getByRole('button', { name: '运行记录' }).click();
  const failed = screen.getByRole('listitem').filter({ hasText: '没有做完' });
  await expect.element(failed).toHaveTextContent('mail');
});
