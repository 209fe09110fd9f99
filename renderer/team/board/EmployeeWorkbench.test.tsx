/*
 * Runs the whole board in a browser against its real `localStorage`. A test fills the list of one
 * account, draws the board, works it through the names of its controls and reads the stored list
 * back. Another window is played by a direct write with an event sent separately, and a full
 * storage by a `setItem` that throws. Mocks and storage are reset after each test, so none depends
 * on another.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { EmployeeWorkbench } from './EmployeeWorkbench.tsx';

/**
 * Ends with the account `lin` that `renderBoard` passes; with another name the board would not
 * read the list that the tests write.
 */
const key = 'orvane:employee-workbench:v1:lin';
/**
 * Unless a test overrides them, tasks are drafts of the role `wechat`, which the pages show as
 * 公众号编辑.
 */
const fields = { brief: '写给上班族', role: 'wechat', status: 'draft', draft: '初稿', review: '' };
const task = (id: string, title: string) => ({ id, title, ...fields, scheduled: '' });

const button = (name: string | RegExp) => page.getByRole('button', { name });
const titleField = () => page.getByRole('textbox', { name: '任务标题' });
const readTitles = () =>
  (JSON.parse(localStorage.getItem(key)!) as { title: string }[]).map(({ title }) => title);

/** Writes as another window does, which this one learns of only with the event. */
function storeElsewhere(tasks: object[] | string): () => void {
  // A string is stored as it is, so that a test can also write a list that the board must refuse.
  const newValue = typeof tasks === 'string' ? tasks : JSON.stringify(tasks);
  localStorage.setItem(key, newValue);
  // Browsers send `storage` events only to other documents, so the write above raises none here.
  // The caller decides when this one comes.
  return () => window.dispatchEvent(new StorageEvent('storage', { key, newValue }));
}

bridge.reportUnsavedEdits = () => undefined;

const renderBoard = (onStart = async (_text: string) => {}) =>
  renderScreen(
    <EmployeeWorkbench taskPanel="manage" accountId="lin" onStart={onStart} publishing={null} />,
  );

async function openBoard(tasks: object[] | string, onStart?: (text: string) => Promise<void>) {
  storeElsewhere(tasks);
  return renderBoard(onStart);
}

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

test('a refused write is told and keeps what was typed, also for a new task', async () => {
  const { unmount } = await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  // Set only after the board has opened, so the list was read normally and just the later writes
  // fail.
  const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await userEvent.type(titleField(), '!');
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能保存本次修改。');
  await button('提交复核').click();
  await expect.element(titleField()).toHaveValue('周报!');
  // Storage still holds 周报, so the title 周报! in the next mount can only come from an unsaved edit
  // that outlived the board in memory.
  await unmount();
  await renderBoard();
  await button(/^周报!.*草稿/).click();
  await expect.element(titleField()).toHaveValue('周报!');

  await button('新建任务').click();
  await titleField().fill('上新');
  await page.getByRole('textbox', { name: '任务要求' }).fill('三套搭配');
  // This write is refused too: the form must stay open with its text.
  await button('创建任务').click();
  await expect.element(titleField()).toHaveValue('上新');

  // Once storage accepts again, the second try must store the new task and also the edit that was
  // still waiting.
  refuse.mockRestore();
  await button('创建任务').click();
  await expect.element(button('交给聊天助手')).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(readTitles()).toEqual(['上新', '周报!']);
});

test('changes of two windows are both kept; a task deleted in the other closes here', async () => {
  await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  // The event of the other window has not come yet.
  const tell = storeElsewhere([task('b', '上新'), task('a', '周报')]);
  // The board has seen only 周报. Writing its own list back would lose 上新, so the edit must go into
  // the list as stored, which also brings 上新 onto the screen before any event.
  await titleField().fill('月报');
  await expect.element(button(/^上新/)).toBeVisible();
  expect(readTitles()).toEqual(['上新', '月报']);
  // The late event carries the list from before 月报 was written. The task must stay open, as the
  // typing below needs its title field.
  tell();

  const tellDeletion = storeElsewhere([task('b', '上新')]);
  // The task is no longer in the stored list, so the edit must fail instead of bringing it back.
  // The form closes once the event arrives.
  await userEvent.type(titleField(), '!');
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能保存本次修改。');
  tellDeletion();
  await expect.element(page.getByText('请选择一个任务查看详情。')).toBeVisible();
  expect(readTitles()).toEqual(['上新']);
});

test('a page opens with its first task', async () => {
  await openBoard([task('a', '春天'), { ...task('b', '夏天'), status: 'review' }]);
  await expect.element(titleField()).toHaveValue('春天');
  // 春天, open until now, is a draft, so this page must choose a task in review instead.
  await button('内容审核').click();
  await expect.element(titleField()).toHaveValue('夏天');
});

test('what was typed last is stored when the board closes', async () => {
  const { unmount } = await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  await titleField().fill('月报');
  // Nothing waits between typing and closing, so a write that was put off must be made up for at
  // the unmount.
  await unmount();
  expect(readTitles()).toEqual(['月报']);
});

test('a list that cannot be read is told and never overwritten', async () => {
  // Valid JSON, but the id is a number and the other fields are absent, so the list counts as
  // unreadable.
  await openBoard('[{"id":1}]');
  await expect.element(page.getByRole('alert')).toHaveTextContent('无法读取本地任务。');
  await expect.element(button('新建任务')).toBeDisabled();
  await button('执行分工').click();
  // A second way to a new task, beside the disabled button; it must not create one either.
  await button('分配任务：公众号编辑').click();
  await expect.element(titleField()).not.toBeInTheDocument();
  expect(localStorage.getItem(key)).toBe('[{"id":1}]');
  // Writes and sends the event at once: a readable list from another window ends the refusal
  // without a new mount.
  storeElsewhere([task('a', '周报')])();
  await button('任务管理').click();
  await expect.element(button(/^周报/)).toBeVisible();
});

test('a task that no chat takes, or that is too long for one, stays open with the reason', async () => {
  const start = vi.fn().mockRejectedValue(new Error());
  // The brief alone has 32,000 characters, so the title and whatever else the text holds take it
  // over the limit.
  await openBoard([{ ...task('a', '周报'), brief: '字'.repeat(32_000) }, task('b', '上新')], start);
  await button(/^周报/).click();
  await titleField().fill('周报二');
  await button('交给聊天助手').click();
  // The new title is stored even though handing over is refused for the length.
  await expect.poll(readTitles).toContain('周报二');
  await expect.element(page.getByRole('alert')).toHaveTextContent('完整任务超过 32000 字符');
  expect(start).not.toHaveBeenCalled();
  await button(/^上新/).click();
  await button('交给聊天助手').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能打开聊天助手，请重试。');
  await expect.element(button('交给聊天助手')).toBeEnabled();
});

// `?*` becomes `__` and the slash `_`. The second title has 3 + 76 = 79 UTF-16 units before the
// first emoji, which takes units 80 and 81; the name must end before it, not with half of it.
test.each([
  ['?*', '__.json'],
  [`a/b${'字'.repeat(76)}😀😀`, `a_b${'字'.repeat(76)}.json`],
])('the file of the task %s is named %s', async (title, name) => {
  await openBoard([task('a', title)]);
  await page.getByRole('listitem').getByRole('button').click();
  const names: string[] = [];
  // Replaces the click on the link, so the name can be read and no download starts.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLElement) {
    names.push(this.getAttribute('download') ?? '');
  });
  await button('导出任务 JSON').click();
  expect(names).toEqual([name]);
});

test('each role shows its open task or takes a new one, and what it has delivered', async () => {
  const versions = [{ id: 'v', at: '', text: '', points: 1.23456 }];
  await openBoard([
    { ...task('a', '旧推文'), status: 'published', versions },
    { ...task('b', '分镜'), role: 'storyboard' },
  ]);
  await button('执行分工').click();
  const row = (name: string) => page.getByRole('row', { name });
  // The only task of this role is published, so the row offers a new one instead of opening the
  // old.
  await expect.element(row('公众号编辑').getByRole('button')).toHaveTextContent('分配任务');
  await expect.element(row('分镜师')).toHaveTextContent(/核对镜头时长、轴线与连戏分镜$/);
  await expect.element(row('营销总监')).toHaveTextContent('确定推广目标、主推选题和花费上限');
  await button('运营复盘').click();
  // The cells read as one text: the role, 1 task, 1 version, 1 published, 1.23456 points rounded
  // to 1.2346, and the title.
  await expect.element(row('公众号编辑')).toHaveTextContent('公众号编辑1111.2346旧推文');
  // The row of heads and the two roles with tasks; unlike the page before, this one leaves out
  // roles without any.
  expect(page.getByRole('row').elements()).toHaveLength(3);
  await button('旧推文').click();
  await expect.element(titleField()).toHaveAttribute('readonly');
});

test('a budget is checked, kept for its week and cleared; a refused write is told', async () => {
  // Dated now, so that its 12.5 points fall into the current week.
  const versions = [{ id: 'v', at: new Date().toISOString(), text: '', points: 12.5 }];
  await openBoard([{ ...task('a', '周报'), versions }]);
  await button('任务统筹').click();
  const panel = page.getByRole('region', { name: '积分预算' });
  const setBudget = async (budget: string) => {
    // After a refused value the form is still open. The pattern fits both names of the opener,
    // 设置预算 and 调整预算.
    if (panel.getByRole('textbox').elements().length === 0) await button(/预算$/).click();
    await panel.getByRole('textbox').fill(budget);
    await userEvent.keyboard('{Enter}');
  };
  await setBudget('-1');
  await expect.element(panel.getByRole('alert')).toHaveTextContent('请输入 0–1,000,000 积分');
  await setBudget('10');
  await expect.element(panel).toHaveTextContent(/已用 12.5 \/ 10 积分.*超出预算 2.5 积分/);
  // Going to another page and back mounts the panel anew, so the budget it shows then was read
  // from storage.
  await button('任务管理').click();
  await button('任务统筹').click();
  await expect.element(panel).toHaveTextContent('超出预算 2.5 积分');
  const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await setBudget('20');
  await expect.element(panel.getByRole('alert')).toHaveTextContent('本机暂时无法保存预算。');
  refuse.mockRestore();
  await setBudget('0');
  await expect.element(panel).toHaveTextContent('尚未设置本周预算');
  // Clearing with 0 must remove the stored budget, leaving the list of tasks as the only key.
  expect(Object.keys(localStorage)).toEqual([key]);
});

test('a draft that is too long is kept whole, and cannot be submitted before it is shorter', async () => {
  await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  const draft = page.getByRole('textbox', { name: '草稿' });
  await draft.fill('字'.repeat(24_001));
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('共 24,001 字符，最多 24,000 字符');
  await expect.element(button('提交复核')).toBeDisabled();
  await expect.element(draft).toHaveValue('字'.repeat(24_001));
  // Exactly 24,000 characters are still allowed; one more was refused above.
  await draft.fill('字'.repeat(24_000));
  await expect.element(button('提交复核')).toBeEnabled();
});
