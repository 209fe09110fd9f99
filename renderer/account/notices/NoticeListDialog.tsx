/*
 * Draws the message center: a button that marks everything read, a failure line, an empty state
 * and a scrolling list of notices. The dialog keeps no state; lists and flags come in as props,
 * and a press in a row goes back to the parent together with that row's notice. The failure line
 * can stand above older notices, while the empty state gives way to it.
 */
import { Bell } from 'lucide-react';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { actionLabels, type NoticeRecord } from './notices.ts';

interface NoticeListDialogProps {
  notices: readonly NoticeRecord[];
  /**
   * These must be the same objects as in `notices`. Rows are matched with `includes`, by
   * reference, so a copy with an equal id would lose its unread mark.
   */
  unread: readonly NoticeRecord[];
  hasFailed: boolean;
  welcomeClaimed: boolean;
  onAct: (notice: NoticeRecord) => void;
  onReadAll: () => void;
  onClose: () => void;
}

export function NoticeListDialog(props: NoticeListDialogProps) {
  const { notices, unread, hasFailed } = props;
  return (
    <DialogFrame
      title="消息中心"
      description="查看版本更新和活动通知"
      className="gap-3"
      onClose={props.onClose}
    >
      {unread.length > 0 && (
        <Button variant="ghost" size="xs" className="-mt-[34px] self-end" onClick={props.onReadAll}>
          全部已读
        </Button>
      )}
      {hasFailed && (
        <p role="alert" className="text-text-danger">
          暂时无法刷新活动通知。
        </p>
      )}
      {notices.length === 0 && !hasFailed && <EmptyState icon={Bell} title="暂无消息" />}
      <ul className="-mx-6 -mb-3 min-h-0 overflow-y-auto px-6 empty:hidden">
        {notices.map((notice) => (
          <NoticeRow
            key={notice.id}
            notice={notice}
            isUnread={unread.includes(notice)}
            isClaimed={notice.action === 'welcome' && props.welcomeClaimed}
            onAct={() => props.onAct(notice)}
          />
        ))}
      </ul>
    </DialogFrame>
  );
}

interface NoticeRowProps {
  notice: NoticeRecord;
  isUnread: boolean;
  isClaimed: boolean;
  onAct: () => void;
}

/**
 * A claimed notice has no button, even while unread. A `none` notice has one only until it is
 * read, while read `rewards` and `update` notices keep theirs.
 */
function NoticeRow({ notice, isUnread, isClaimed, onAct }: NoticeRowProps) {
  return (
    <li className="grid justify-items-start gap-1 border-t py-3">
      <div className="flex items-baseline gap-2">
        {isUnread && (
          <span className="shrink-0 rounded-sm bg-accent/10 px-1.5 text-xs text-accent-ink">
            未读
          </span>
        )}
        <h3>{notice.title}</h3>
      </div>
      <p className="text-pretty whitespace-pre-line text-text-secondary">{notice.body}</p>
      {isClaimed && <p className="text-xs text-text-success">已领取</p>}
      {!isClaimed && (notice.action !== 'none' || isUnread) && (
        <Button variant="outline" size="sm" className="mt-1" onClick={onAct}>
          {actionLabels[notice.action]}
        </Button>
      )}
    </li>
  );
}
