/*
 * Merges the account's activity notices with a ready update into one list and shows it as a count
 * on the bell, a dialog and a single card. The board keeps what was read and which card is up; the
 * unread notices are derived from it at each render. Effects follow the board and ask it for a
 * card whenever nothing else is in the way. Acting on a notice, closing its card and reading all
 * end in markRead, which shrinks the count.
 */
import { Bell, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { openUpdateCard, updateCard, useReadyUpdateVersion } from '../updates/updates.ts';
import { createNoticeBoard } from './noticeBoard.ts';
import { actionLabels, type NoticeRecord, updateNotice } from './notices.ts';

/**
 * The dialog's code is imported separately instead of together with the bell.
 */
const NoticeListDialog = atFirstUse(() =>
  import('./NoticeListDialog.tsx').then((module) => module.NoticeListDialog),
);

interface NoticeCenterProps {
  /** Whose reading is kept. Another account needs a notice center of its own. */
  account: string;
  /** The user is busy with the account: no card pops up or shows. */
  paused: boolean;
  welcomeClaimed: boolean;
  onWelcome: () => void;
  onRewards: () => void;
}

/** The bell, its list, and the card that pops up above the nearest positioned element. */
export function NoticeCenter(props: NoticeCenterProps) {
  const { account, paused, welcomeClaimed } = props;
  // Created once per mount; a changed account property alone would go on using the former board.
  const [board] = useState(() => createNoticeBoard(account));
  const { activities, hasFailed, readIds, cardId } = useStore(board.state);
  const [isListOpen, setListOpen] = useState(false);
  const readyVersion = useReadyUpdateVersion();
  const shownUpdate = useStore(updateCard);

  const notices = readyVersion ? [updateNotice(readyVersion), ...activities] : activities;
  // A claimed welcome is left out of the count even if its id was not marked as read.
  const unread = notices.filter(
    ({ id, action }) => !readIds.includes(id) && !(action === 'welcome' && welcomeClaimed),
  );
  const isFree = !paused && !isListOpen && !shownUpdate;
  // Looked up among the unread, so the card goes away as soon as its notice is read, also when
  // that happens in another window.
  const card = isFree && unread.find(({ id }) => id === cardId);
  // The update card is open but was opened without a ready version.
  const isCheckingUpdate = shownUpdate !== null && !shownUpdate.readyVersion;

  useEffect(() => board.follow(), [board]);
  useEffect(() => {
    // The user is already looking at the update card when the version becomes ready, so the notice
    // about it has nothing new to tell.
    if (isCheckingUpdate && readyVersion) board.markRead([updateNotice(readyVersion).id]);
  }, [board, isCheckingUpdate, readyVersion]);
  // Has no dependency list on purpose of its closure: unread is a new array at each render, and
  // the listener must hand over the current one. The cleanup removes the former listener first, so
  // they do not pile up.
  useEffect(() => {
    if (!isFree) return;
    const popUp = () => board.popUp(unread);
    document.addEventListener('visibilitychange', popUp);
    popUp();
    return () => document.removeEventListener('visibilitychange', popUp);
  });

  // Serves both the card and the list. The list is closed before the action runs, so that what it
  // opens does not share the screen with the dialog.
  function act({ id, action }: NoticeRecord): void {
    board.markRead([id]);
    setListOpen(false);
    const next = { update: openUpdateCard, welcome: props.onWelcome, rewards: props.onRewards };
    // The table has no entry for 'none'; such a notice is only marked as read.
    if (action !== 'none') next[action]();
  }

  return (
    <>
      <IconButton
        label="消息中心"
        aria-label={`消息中心，${unread.length} 条未读`}
        className="relative"
        onClick={() => {
          // The open list hides the card by itself, but only until it is closed again; this puts
          // the card away before that.
          board.closeCard();
          setListOpen(true);
        }}
      >
        <Bell aria-hidden />
        {unread.length > 0 && (
          <span className="absolute -top-1 left-3.5 min-w-4 rounded-full bg-accent px-1 text-[11px] leading-4 whitespace-nowrap text-white tabular-nums">
            {unread.length}
          </span>
        )}
      </IconButton>
      {card && (
        <NoticeCard
          notice={card}
          onAct={() => act(card)}
          onClose={() => board.markRead([card.id])}
        />
      )}
      {isListOpen && (
        <NoticeListDialog
          notices={notices}
          unread={unread}
          hasFailed={hasFailed}
          welcomeClaimed={welcomeClaimed}
          onAct={act}
          onReadAll={() => board.markRead(notices.map(({ id }) => id))}
          onClose={() => setListOpen(false)}
        />
      )}
    </>
  );
}

interface NoticeCardProps {
  notice: NoticeRecord;
  onAct: () => void;
  onClose: () => void;
}

/**
 * An output element has the role of a status, so assistive technology can announce the card
 * without moving the focus. The button is there for the action 'none' too, with its own label.
 */
function NoticeCard({ notice, onAct, onClose }: NoticeCardProps) {
  return (
    <output
      data-orvane-campaign
      aria-label="新消息"
      className="absolute inset-x-0 bottom-full z-10 mb-2 grid gap-1 rounded-lg border bg-background-primary p-3 shadow-lg"
    >
      <span className="flex items-start justify-between gap-2">
        <b className="mt-0.5 line-clamp-2">{notice.title}</b>
        <IconButton size="sm" label="关闭提示" className="-mr-1" onClick={onClose}>
          <X aria-hidden />
        </IconButton>
      </span>
      <span className="line-clamp-4 whitespace-pre-line text-text-secondary">{notice.body}</span>
      <Button size="sm" className="mt-2 justify-self-end" onClick={onAct}>
        {actionLabels[notice.action]}
      </Button>
    </output>
  );
}
