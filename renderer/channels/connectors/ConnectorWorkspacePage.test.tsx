/*
 * Checks in a real browser page that the connector workspace keeps what was typed while accounts
 * and tabs change around it, and that the archive panel recovers from a failed read. The
 * `Workspace` helper renders the page in an open dialog with callbacks that do nothing, so a test
 * moves between tabs and accounts by rendering again with other props.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { ChannelAccount } from '../../../shared/channelAccounts.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { Dialog, DialogContent } from '../../shell/ui/Dialog.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import {
  ConnectorWorkspacePage,
  type WorkspaceConnectorId,
  type WorkspaceTab,
} from './ConnectorWorkspacePage.tsx';
import { WeComArchivePanel } from './weCom/WeComArchivePanel.tsx';

/**
 * Uses the name as key too, so accounts with the same name count as the same one across renders.
 */
const accountOf = (name: string, state: ChannelAccount['state'] = 'connected'): ChannelAccount => ({
  key: name,
  name,
  account: name,
  platform: 'wecom',
  authorization: 'scan',
  state,
});

// By default each request fails. The assignment is shared by the whole module, and the last test
// replaces it with its own answers.
bridge.orvaneWorkbenchRequest = async () => ({ error: '连接失败' });
const request = createWorkbenchRequester('lin');
const nothing = () => {};
bridge.reportUnsavedEdits = nothing;

interface WorkspaceProps {
  id?: WorkspaceConnectorId;
  accounts?: readonly ChannelAccount[];
  tab?: WorkspaceTab;
}

/**
 * No account key is passed, which leaves the choice of account to the page. The rendered input is
 * uncontrolled: its text survives only as long as the same element stays mounted.
 */
function Workspace({ id = 'wecom-documents', accounts = [], tab = 'workspace' }: WorkspaceProps) {
  return (
    <Dialog open>
      <DialogContent>
        <ConnectorWorkspacePage
          id={id}
          page={tab}
          accountKey={undefined}
          request={request}
          directory={{ accounts, loading: false, incomplete: false, reload: nothing }}
          onPage={nothing}
          onSelect={nothing}
          onBack={nothing}
          backLabel="关闭"
          render={(account) => <input aria-label={`资料 ${account?.name}`} />}
        />
      </DialogContent>
    </Dialog>
  );
}

// First 甲 is the only account and gets selected. 乙 then comes before it, and later 甲 expires; both
// times 甲 must stay selected and its input mounted. Only when 甲 is gone from the list does 乙 take
// over, with a fresh and empty input.
test('what is typed for an account stays, whichever others come and whatever becomes of it', async () => {
  const screen = await renderScreen(<Workspace accounts={[accountOf('甲')]} />);
  const typed = page.getByLabelText('资料 甲');
  await typed.fill('改好的正文');
  await screen.rerender(<Workspace accounts={[accountOf('乙'), accountOf('甲')]} />);
  await expect.element(typed).toHaveValue('改好的正文');
  await screen.rerender(<Workspace accounts={[accountOf('乙'), accountOf('甲', 'expired')]} />);
  await expect.element(typed).toHaveValue('改好的正文');
  await screen.rerender(<Workspace accounts={[accountOf('乙')]} />);
  await expect.element(page.getByLabelText('资料 乙')).toHaveValue('');
});

// The form is hidden but not unmounted when the workspace tab is shown, hence `not.toBeVisible`
// and not a check for its absence.
test('credentials that are being typed outlive a look at the workspace', async () => {
  const screen = await renderScreen(<Workspace id="wecom-archive" tab="accounts" />);
  const typed = page.getByLabelText('企业 ID');
  await typed.fill('ww0123456789');
  await screen.rerender(<Workspace id="wecom-archive" />);
  await expect.element(typed).not.toBeVisible();
  await screen.rerender(<Workspace id="wecom-archive" tab="accounts" />);
  await expect.element(typed).toHaveValue('ww0123456789');
});

test('the state of the archive can be asked for again when the first answer was lost', async () => {
  // Answers are handed out in order, the failure first. There are just two, so the panel must ask
  // once when it opens and once more on the retry.
  const answers = [{ error: '连接失败' }, { result: { available: true } }];
  bridge.orvaneWorkbenchRequest = async () => answers.shift()!;
  await renderScreen(<WeComArchivePanel request={request} />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('暂时无法读取');
  await page.getByRole('button', { name: '重试' }).click();
  await expect.element(page.getByRole('button', { name: '配置存档连接' })).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});
