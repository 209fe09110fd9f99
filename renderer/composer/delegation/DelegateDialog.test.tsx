/*
 * Checks that the delegation dialog shows the reason, and no text box, whenever a chat cannot hand
 * out tasks.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { listTools } from '../../agent/extensions/tools.ts';
import { DelegateDialog } from './DelegateDialog.tsx';

vi.mock('../../agent/extensions/tools.ts', { spy: true });

const forbidden = { name: 'summon__delegate', description: '', permission: 'never_allow' } as const;

// An empty list is an answer without the tool, while undefined makes the request itself fail; the
// two lead to different alerts.
test.each([
  ['is for questions only', true, [], '仅问答模式下无法分配子代理'],
  ['lacks the tool', false, [], '当前会话未启用任务委派'],
  ['has forbidden the tool', false, [forbidden], '当前会话未启用任务委派'],
  ['cannot be asked', false, undefined, '暂时无法检测委派工具'],
])('a chat that %s takes no tasks', async (_, ask, tools, alert) => {
  // Set before rendering, because the dialog asks for the tools as it appears.
  vi.mocked(listTools).mockImplementation(async () => tools ?? Promise.reject(new Error('Gone')));
  await renderScreen(<DelegateDialog sessionId="s" ask={ask} close={() => {}} insert={() => {}} />);
  await expect.element(page.getByRole('alert')).toHaveTextContent(alert);
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
});
