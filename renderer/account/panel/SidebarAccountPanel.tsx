/*
 * Draws the foot of the sidebar and connects the account menu, the notices and the account
 * dialogs. `accountState` feeds all of them; only whether the menu is open is kept here. Opening
 * the menu refreshes the account, and an open menu or dialog pauses the notice center so that they
 * don't compete. Phone sync and notices need a live session, while the menu and the dialogs are
 * there without one.
 */
import { Smartphone } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ownerIdOf } from '../../../shared/account.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { NoticeCenter } from '../notices/NoticeCenter.tsx';
import { AccountAvatar } from '../profile/AccountAvatar.tsx';
import { openAccountSettings } from './accountActions.ts';
import { AccountDialogs } from './AccountDialogs.tsx';
import { AccountMenu } from './AccountMenu.tsx';
import {
  type AccountState,
  accountState,
  billingName,
  closeAccountDialog,
  currentBilling,
  displayName,
  refreshAccount,
} from './accountState.ts';

interface SidebarAccountPanelProps {
  onSettings: (section?: string) => void;
  /** Sends the list of sessions to the user's phone. */
  onSyncToPhone: () => void;
}

/** Who is signed in, at the foot of the sidebar, and the way to all that belongs to the account. */
export function SidebarAccountPanel({ onSettings, onSyncToPhone }: SidebarAccountPanelProps) {
  const state = useStore(accountState);
  const [isMenuOpen, setMenuOpen] = useState(false);
  // The effect does nothing on mount; the function it returns is the cleanup. The open dialog
  // lives in a store that outlasts this panel, so without this it would reappear when the panel is
  // mounted again.
  useEffect(() => closeAccountDialog, []);

  // Also called directly when a rewards notice is acted on. Setting the state alone would open the
  // menu but skip the refresh, leaving old points and check-in data in it.
  const showMenu = (isOpen: boolean) => {
    setMenuOpen(isOpen);
    if (isOpen) void refreshAccount();
  };
  // Falsy without a profile or once the session has expired. It is also the `key` of
  // `NoticeCenter`, so a change of account mounts a new one and carries over no state from the
  // previous owner.
  const noticeOwner = state.profile && !state.expired && ownerIdOf(state.profile);

  return (
    <footer className="shrink-0 border-t px-2">
      <div data-orvane-notice-anchor className="relative flex h-[55px] items-center gap-1">
        <DropdownMenu open={isMenuOpen} onOpenChange={showMenu}>
          <DropdownMenuTrigger className="flex h-11 min-w-0 flex-1 items-center gap-2.5 rounded-md px-2 text-left transition-colors duration-[120ms] hover:bg-background-tertiary aria-expanded:bg-background-tertiary">
            <span className="sr-only">账号菜单</span>
            <AccountAvatar avatar={state.details?.avatar} />
            <Owner state={state} />
          </DropdownMenuTrigger>
          <DropdownMenuContent
            side="top"
            align="start"
            sideOffset={8}
            className="max-w-[300px] min-w-[263px]"
          >
            <AccountMenu onSettings={onSettings} />
          </DropdownMenuContent>
        </DropdownMenu>
        {noticeOwner && (
          <IconButton label="同步项目和会话标题到手机" onClick={onSyncToPhone}>
            <Smartphone aria-hidden />
          </IconButton>
        )}
        {noticeOwner && (
          <NoticeCenter
            key={noticeOwner}
            account={noticeOwner}
            paused={isMenuOpen || state.dialog !== null}
            welcomeClaimed={state.details?.welcome === 'claimed'}
            onWelcome={() => {
              // Neither call waits for the other. Settings opens from the details already held, if
              // any, while the refresh goes on.
              void refreshAccount();
              void openAccountSettings();
            }}
            onRewards={() => showMenu(true)}
          />
        )}
      </div>
      <AccountDialogs />
    </footer>
  );
}

function Owner({ state }: { state: AccountState }) {
  // A name that would be replaced a moment later is not shown.
  if (state.profile === undefined && !state.expired) return null;
  const name = displayName(state);
  // The second line is for company billing only. Personal billing shows just the name, even when
  // it is blocked.
  const billing = currentBilling(state);
  return (
    <span className="grid min-w-0">
      <span className="truncate" title={name}>
        {name}
      </span>
      {billing?.teamId && (
        <span
          className={classes(
            'truncate text-xs',
            billing.blocked ? 'text-text-warning' : 'text-text-tertiary',
          )}
        >
          {billing.blocked ? '企业额度不可用' : `${billingName(state)} · 企业额度`}
        </span>
      )}
    </span>
  );
}
