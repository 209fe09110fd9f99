/*
 * Renders the new-task dialog in a browser and drives it as a user would, by labels, roles and
 * keys. The modules that reach the agent are mocked, and beforeEach gives them answers that let
 * the form load without trouble. Each test then changes single answers to bring about a refusal, a
 * slow creation or a failed read. What counts is what the form shows and how often the callbacks
 * and createSchedule are called.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import * as providers from '../../agent/providers/providers.ts';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import * as sessions from '../../agent/session/sessions.ts';
import * as service from '../scheduleService.ts';
import { NewScheduledTaskDialog, type TaskOrigin } from './NewScheduledTaskDialog.tsx';

// With spy the modules keep their exports and the functions become mocks, so a test can change one
// answer without writing out a whole module.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });
vi.mock(import('../../agent/session/sessions.ts'), { spy: true });
vi.mock(import('../scheduleService.ts'), { spy: true });

const onClose = vi.fn<() => void>();
const onCreated = vi.fn<() => void>();
/**
 * Looked up by session id, which `session` makes equal to the name. The second conversation has an
 * image and no text, so there is nothing to take from it.
 */
const conversations: Record<string, unknown[]> = {
  周报: [{ type: 'text', text: '整理本周记录' }],
  图片: [{ type: 'image' }],
};
const createSchedule = vi.mocked(service.createSchedule);

const session = (name: string, more: Partial<SessionListItem> = {}): SessionListItem => ({
  id: name,
  name,
  workingDir: '/w',
  updatedAt: '',
  createdAt: '',
  messageCount: 1,
  ...more,
});

beforeEach(() => {
  // This has to come before the answers below, as it would wipe them too. Without it, calls
  // counted in one test would spoil toHaveBeenCalledOnce in the next.
  vi.resetAllMocks();
  Object.assign(bridge, {
    orvaneGetProfile: async () => ({ username: 'lin', balance: 0 }),
    selectFileOrDirectory: async () => '/home/lin/客户/反馈.md',
  });
  vi.mocked(providers.acpReadDefaults).mockResolvedValue({ providerId: 'own', modelId: 'big' });
  vi.mocked(providers.acpListProviderModels).mockResolvedValue([]);
  // Only the first two may be offered. The archived one is dropped by the mock itself, the
  // scheduled one has to be turned down by the filter that the form passes in.
  const stored = [
    session('周报'),
    session('图片'),
    session('旧账', { archivedAt: '2026-01-01' }),
    session('晨报', { sessionType: 'scheduled' }),
  ];
  // Without a filter nothing is listed at all, since a missing `isWanted` gives undefined. A form
  // that stopped filtering would so fail the test as well.
  vi.mocked(sessions.acpListOpenSessions).mockImplementation(async (_limit, isWanted) =>
    stored.filter((item) => !item.archivedAt && isWanted?.(item)),
  );
  // An export is JSON text, here with a single message of the user that is marked as visible.
  vi.mocked(sessions.acpExportSession).mockImplementation(async (id) => {
    const message = { role: 'user', metadata: { userVisible: true }, content: conversations[id] };
    return JSON.stringify({ conversation: [message] });
  });
  vi.mocked(service.listSchedules).mockResolvedValue([]);
});

async function open(origin: TaskOrigin) {
  const screen = await renderScreen(
    <NewScheduledTaskDialog origin={origin} onClose={onClose} onCreated={onCreated} />,
  );
  // The defaults are read asynchronously and the form cannot be sent without a model, so the steps
  // of a test begin only once the model is shown.
  await expect.element(screen.getByLabelText('对话模型')).toHaveTextContent('big');
  const choose = async (select: string, option: string) => {
    await screen.getByLabelText(select).click();
    await screen.getByRole('option', { name: option }).click();
  };
  return { screen, choose, submit: screen.getByRole('button', { name: '确定' }) };
}

test('a conversation gives its last words, and one without words changes nothing', async () => {
  const { screen, choose } = await open('session');
  await screen.getByLabelText('选择最近对话').click();
  const names = screen.getByRole('option');
  // The whole list is compared, so an extra conversation or another order fails too.
  await expect
    .poll(() => names.elements().map((name) => name.textContent))
    .toEqual(['周报', '图片']);
  await names.first().click();
  await expect.element(screen.getByLabelText('提示词')).toHaveValue('整理本周记录');
  await choose('选择最近对话', '图片');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('没有可带入的用户文字');
  // The name still comes from the first conversation: the one without text was refused as a whole,
  // not taken in part.
  await expect.element(screen.getByLabelText('任务名称')).toHaveValue('周报');
});

test('a local file waits for extensions; a refused task stays in the form, a taken one goes once', async () => {
  const { screen, choose, submit } = await open('template');
  await choose('选择模板', '文档校对');
  await expect.element(submit).toBeEnabled();
  await screen.getByRole('button', { name: '引用本机文件或文件夹' }).click();
  await expect.element(screen.getByRole('button', { name: '移除 反馈.md' })).toBeVisible();
  // The template alone was enough to send the form. The added path closes it again until
  // extensions are allowed, which the next step does.
  await expect.element(submit).toBeDisabled();
  await choose('扩展权限', '允许自动执行已启用的扩展');

  createSchedule.mockRejectedValueOnce(new Error('时间表已满。'));
  await submit.click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('时间表已满。');
  await expect.element(screen.getByLabelText('任务名称')).toHaveValue('文档校对');

  // Held open by hand, so that the form stays in the middle of creating while Escape is pressed.
  // With an answer given at once that moment would be over too soon to look at.
  const answer = Promise.withResolvers<never>();
  createSchedule.mockReset().mockReturnValue(answer.promise);
  await submit.click();
  await expect.element(screen.getByRole('button', { name: '正在创建…' })).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  answer.resolve(undefined as never);
  await expect.poll(() => onCreated).toHaveBeenCalledOnce();
  expect(createSchedule).toHaveBeenCalledOnce();
  expect(onClose).not.toHaveBeenCalled();
});

test('a model that could not be read can be asked for again, with what was typed kept', async () => {
  // Only the first read fails. The second one, after the retry button, gets the answer set in
  // beforeEach.
  vi.mocked(providers.acpReadDefaults).mockRejectedValueOnce(new Error('服务正在启动。'));
  const screen = await renderScreen(
    <NewScheduledTaskDialog origin="blank" onClose={onClose} onCreated={onCreated} />,
  );
  // The keys below go to whatever has the focus, so the name field must have it first.
  await expect.element(screen.getByLabelText('任务名称')).toHaveFocus();
  await userEvent.keyboard('晨报');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('服务正在启动。');
  await screen.getByRole('button', { name: '重试' }).click();
  await expect.element(screen.getByLabelText('对话模型')).toHaveTextContent('big');
  await expect.element(screen.getByLabelText('任务名称')).toHaveValue('晨报');
  await expect.element(screen.getByRole('alert')).not.toBeInTheDocument();
});
