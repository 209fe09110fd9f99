/**
 * How soon a long diff and a long code file show in the workspace, how long the window stands still
 * meanwhile, and how soon a key shows in the editor. Prints one JSON line for each figure.
 */
import { send } from '../journeys/application.ts';
import { shownChat, sidePanel, startWorkspaceChat } from '../journeys/workspaceChat.ts';
import { median, report } from '../measures.ts';
import { measureKey, measurePress, type Press, reportPresses } from '../panelMeasures.ts';

const ROUNDS = 5;

/**
 * The name goes into each line, so two sources with different names have no line in common, while
 * the same arguments give the same text again. source(2, 'margin') declares margin0 and margin1.
 */
function source(lines: number, name: string): string {
  const line = (_: unknown, index: number) =>
    `export const ${name}${index} = (cost: number) => cost * ${index}; // 毛利\n`;
  return Array.from({ length: lines }, line).join('');
}

const chat = await startWorkspaceChat();
try {
  const { page } = chat.application;
  const panel = sidePanel(page);
  const button = (name: string) => panel.getByLabel(name, { exact: true });
  const heading = (name: string) =>
    panel.locator('li > div > button[aria-expanded]', { hasText: name });

  // The largest changes that are recorded with their lines: a new file, and 700 lines for 700.
  chat.write('rewritten.ts', source(700, 'price'));
  const written = { 'new.ts': source(5_000, 'margin'), 'rewritten.ts': source(700, 'margin') };
  chat.write('gone.txt', '');
  chat.model.replies.push({
    call: { name: 'developer__delete_file', input: { path: 'gone.txt' } },
  });
  // Replies are taken from a queue, so the deletion comes first and the writes follow in the order
  // of the keys. The approvals below go through the same order.
  for (const [path, content] of Object.entries(written)) {
    chat.model.replies.push({ call: { name: 'developer__write', input: { path, content } } });
  }
  await send(page, '写');
  for (const path of ['gone.txt', ...Object.keys(written)]) {
    const approval = page.getByRole('region', { name: '访问审核' }).filter({ hasText: path });
    // This focuses the button and types 1 there; it does not click it. The diffs measured below
    // need these changes to have been carried out.
    await approval.getByRole('button', { name: '拒绝' }).press('1');
  }
  await shownChat(page)
    .getByText(/^已处理/)
    .last()
    .waitFor();
  await shownChat(page).getByRole('button', { name: '查看变更', exact: true }).click();

  // This has to come before the other presses, because only the first diff includes loading the
  // editor. The rounds below then measure an editor that is already there.
  const first = await measurePress(heading('new.ts'), '.line-insert');
  report("the editor's first load: first content", first.shown, 'ms');
  report("the editor's first load: longest frame", first.longest, 'ms');
  const diffs = { 'rewritten.ts': 'diff of 700 lines for 700', 'new.ts': 'diff of 5,000 lines' };
  for (const [name, what] of Object.entries(diffs)) {
    const presses: Press[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      // The deleted file was empty and has no inserted lines to show. Turning to it between rounds
      // is not timed, and it gives the next press a diff to bring up anew.
      await heading('gone.txt').click();
      presses.push(await measurePress(heading(name), '.line-insert'));
    }
    reportPresses(what, presses, 1_000);
  }

  // A line with a five-digit index takes 69 bytes in UTF-8, so 29,000 lines come to just under
  // 2,000,000 bytes. The later names, such as price0, are as long as margin, which keeps the size
  // equal in all rounds.
  const files = { 'long.ts': [5_000, '5,000 lines'], 'largest.ts': [29_000, '2 MB'] } as const;
  for (const [name, [lines, what]] of Object.entries(files)) {
    chat.write(name, source(lines, 'margin'));
    await chat.openFile(name);
    const field = panel.getByRole('textbox', { name });
    await field.waitFor({ state: 'attached' });
    const [presses, keys] = [[], []] as [Press[], number[]];
    for (let round = 0; round < ROUNDS; round += 1) {
      // What has not changed stays as it is on the screen.
      chat.write(name, source(lines, `price${round}`));
      presses.push(await measurePress(button('重新读取'), '.view-lines'));
    }
    reportPresses(`code file of ${what}`, presses, 1_000);
    // The median of 15 keys keeps a single slow one from deciding the figure.
    for (let key = 0; key < 15; key += 1) keys.push(await measureKey(field));
    report(`code file of ${what}: a key`, median(keys), 'ms', { goal: 33 });
    // The keys have left unsaved text, so it is saved, and the confirmation awaited, before the
    // file is closed and the next one opened.
    await field.press('Control+s');
    await panel.getByText('已保存').waitFor();
    await button(`关闭 ${name}`).click();
  }
} finally {
  await chat.stop();
}
process.exit(0);
