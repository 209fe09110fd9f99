/*
 * Draws the card that installs, opens and removes the account panel. The space, whether the panel
 * is installed and any error come from the operations store; only whether the drawer is open is
 * kept here. One main button installs the panel at first, and later opens it, either in the chat
 * the user came from or in a drawer on this page. Closing the drawer goes through closeForm, which
 * is given the same notes that tell whether the panel has edits.
 */
import { ContactRound } from 'lucide-react';
import { useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import {
  openAccountPanelFor,
  setOpsPanelInstalled,
  useOpsStore,
} from '../../channels/operations/operationsStore.ts';
import { pairSessionPath } from '../../agent/views.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { accountNotesOf, closeForm, useHasFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Drawer } from '../../shell/ui/Drawer.tsx';
import type { Art } from '../icons/featureArt.ts';
import { ArtTile } from '../icons/OrvaneFeatureIcon.tsx';
import { AppCard } from './DiscoverGrid.tsx';

const art: Art = { glyph: ContactRound, colour: '#12715b', drawn: 'full bleed' };

/**
 * The panel's code is imported on demand, with the text below standing in until it is there.
 */
const AccountPanel = atFirstUse(
  async () => (await import('../../channels/operations/AccountPanel.tsx')).AccountPanel,
  <output className="px-5 text-text-secondary">正在打开账号面板…</output>,
);

const NOTES = accountNotesOf('');

export const accountPanelTitle = '账号与运营';

interface AccountPanelCardProps {
  /** The chat from which the user came, if any. */
  sourceSession: string | null;
}

/** Where the panel of the accounts is installed for the current space, removed and opened. */
export function AccountPanelCard({ sourceSession }: AccountPanelCardProps) {
  const { space, installed, error } = useOpsStore();
  const navigate = useNavigate();
  const [isOpen, setOpen] = useState(false);
  const hasEdits = useHasFormEdits(NOTES);
  const mainButton = useRef<HTMLButtonElement>(null);
  const isReady = space && installed;
  const openLabel = sourceSession ? '在对话中打开' : '打开面板';
  // Null means that there is no space to work with; any other missing value means that the check
  // still runs.
  const spaceText = space === null ? '请登录并确认当前空间' : '正在检查当前空间…';
  const status = error ?? (space ? `${space.name} · 本机可选面板` : spaceText);

  function openInChat(): void {
    // Both are needed: the panel is opened for one space within one chat.
    if (!space || !sourceSession) return;
    openAccountPanelFor(space, sourceSession);
    void navigate(pairSessionPath(sourceSession));
  }

  // Installing opens the drawer straight away, even for a user who came from a chat, and removing
  // closes it.
  function install(isInstalled: boolean): void {
    if (space) setOpsPanelInstalled(space, isInstalled);
    setOpen(isInstalled);
  }

  function open(): void {
    if (!isReady) install(true);
    else if (sourceSession) openInChat();
    else setOpen(true);
  }

  return (
    <AppCard
      mark={<ArtTile art={art} className="size-14" />}
      title={accountPanelTitle}
      note={<span className="text-xs text-text-secondary">{status}</span>}
      description="查看品牌账号、授权提醒、内容审核与运营档案。"
      action={
        // One button for both, which keeps the focus when it changes its meaning.
        <Button ref={mainButton} size="sm" variant="outline" disabled={!space} onClick={open}>
          {isReady ? openLabel : '安装面板'}
        </Button>
      }
    >
      {isReady && (
        <Button
          size="sm"
          variant="ghost"
          className="-ml-2 px-2"
          title="仅移除面板，保留账号授权和运营档案"
          onClick={() => {
            install(false);
            // The remove button vanishes together with the panel, so the focus would be lost
            // without a new place.
            mainButton.current?.focus();
          }}
        >
          卸载面板
        </Button>
      )}
      {isOpen && installed && (
        <Drawer
          title="账号与运营预览"
          closeLabel="收起账号面板"
          className="w-[460px]"
          holdsInput={hasEdits}
          onClose={() => void closeForm(NOTES, () => setOpen(false))}
        >
          {sourceSession && (
            <Button size="sm" className="mx-5 self-start" onClick={openInChat}>
              在对话中打开
            </Button>
          )}
          <div className="flex min-h-0 flex-1 flex-col border-t pl-1">
            <AccountPanel sessionId="" />
          </div>
        </Drawer>
      )}
    </AppCard>
  );
}
