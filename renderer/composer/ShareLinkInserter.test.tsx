/*
 * Runs the inserter in a browser, from the choice of a service to the text handed to `onInsert`.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { ShareLinkInserter } from './ShareLinkInserter.tsx';

const REFUSED = '请使用 feishu.cn 的 HTTPS 分享链接。';

test('only a link of the chosen service goes into the draft', async () => {
  const insert = vi.fn();
  await renderScreen(<ShareLinkInserter onInsert={insert} />);
  await page.getByRole('button', { name: '飞书文档' }).click();
  const field = page.getByLabelText('飞书文档分享链接');
  await expect.element(field).toHaveFocus();
  // One breaks the scheme, one names a port, and one only begins with the domain.
  const refused = [
    'http://a.feishu.cn/x',
    'https://a.feishu.cn:8443/x',
    'https://feishu.cn.example/x',
  ];
  for (const link of refused) {
    await field.fill(link);
    // Typing must clear the refusal of the link before; otherwise the check after Enter could pass
    // on an old message.
    await expect.element(page.getByText(REFUSED)).not.toBeInTheDocument();
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByText(REFUSED)).toBeVisible();
  }
  await field.fill(' https://a.feishu.cn/docx/x ');
  await userEvent.keyboard('{Enter}');
  // One call in all shows that none of the refused links got through, and that the spaces around
  // the good one are gone.
  expect(insert.mock.calls).toEqual([['飞书文档 · https://a.feishu.cn/docx/x']]);
});
