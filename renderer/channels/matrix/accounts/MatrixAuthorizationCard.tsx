/*
 * Asks for an authorisation ticket when the section is unfolded, and shows either its code with a
 * countdown or a line that tells what to do. Each unfolding drops the old ticket and asks anew,
 * provided that the user may manage the space and it is configured. Asking and copying both run
 * through perform of the workspace, whose busy flag disables the buttons. While no account is
 * bound, the explanation shows even when folded.
 */
import { Copy } from 'lucide-react';
import { useState } from 'react';
import type { MatrixQrTicket } from '../../../../shared/matrix.ts';
import { classes } from '../../../shell/classes.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { copyAction } from '../copyAction.ts';
import { QrCountdown } from './QrCountdown.tsx';
import { fetchQrTicket } from './qrTicket.ts';

interface MatrixAuthorizationCardProps {
  /** Heads a list of accounts, and says this of them; without it this is a card of its own. */
  note?: string;
}

/** Where the space's owner scans the one-time code that binds a TikTok account. */
export function MatrixAuthorizationCard({ note }: MatrixAuthorizationCardProps) {
  const { account, info, perform, busy, refresh } = useMatrixWorkspace();
  const { scope, boundCount, canManage, configured } = info;
  const [isOpen, setOpen] = useState(false);
  // Covers the ticket request alone, so that explain can tell a running request from one that
  // brought nothing; busy is shared through the workspace and cannot tell that.
  const [isAsking, setAsking] = useState(false);
  const [ticket, setTicket] = useState<MatrixQrTicket>();

  async function toggle(): Promise<void> {
    setOpen(!isOpen);
    // isOpen still has the value from the render in which the button was clicked, so true means
    // that this click folds the section and nothing is to be fetched.
    if (isOpen) return;
    // Without this, the code from the last unfolding would be shown until the new ticket arrives.
    setTicket(undefined);
    // The section opens all the same, and explain says which of the two is lacking.
    if (!canManage || !configured) return;
    setAsking(true);
    // If fetchQrTicket throws, setTicket is not reached and the ticket stays undefined.
    await perform(async () => setTicket(await fetchQrTicket(account, scope)));
    setAsking(false);
  }

  // The first reason that applies wins, so the order counts: the right to manage comes before the
  // setup, and a running request before its outcome. Somebody without the right, in a space that
  // is not configured, is sent to the owner of the space.
  function explain(): string {
    if (!canManage) return '请联系空间负责人办理账号授权。';
    if (!configured) return '请管理员先在 Orvane 后台开通当前空间。';
    if (isAsking) return '正在获取授权二维码…';
    if (ticket) return '暂未提供授权二维码，请联系管理员申请单次授权链接。';
    return '由管理员提供单次授权链接后，空间负责人可在这里扫码。';
  }

  return (
    <section
      className={classes(
        'grid gap-2 text-sm text-text-secondary',
        !note && 'rounded-lg border px-4 py-3',
      )}
    >
      <div className="flex items-center justify-between gap-3">
        <div className="text-pretty">
          <h4 className="mr-2 inline font-semibold text-text-primary">
            {boundCount > 0 ? `已分配 ${boundCount} 个账号` : '连接 TikTok 账号'}
          </h4>
          {note && <span className="text-xs text-text-tertiary">{note}</span>}
        </div>
        <Button
          size="xs"
          variant="outline"
          aria-expanded={isOpen}
          disabled={busy}
          onClick={() => void toggle()}
        >
          {isOpen ? '收起授权' : '扫码授权'}
        </Button>
      </div>
      {isOpen && ticket?.qr ? (
        <>
          <QrCountdown qr={ticket.qr} expiresAt={ticket.expiresAt} />
          <p className="text-pretty">扫码后仍需管理员核验账号归属并绑定到当前空间。</p>
          <Button
            size="sm"
            variant="outline"
            className="justify-self-start"
            disabled={busy}
            onClick={() => {
              setTicket(undefined);
              setOpen(false);
              // Nothing in this card notices a scan, so the user asks for the new state by hand
              // once the code is put away.
              void refresh();
            }}
          >
            刷新账号列表
          </Button>
        </>
      ) : (
        (isOpen || boundCount === 0) && (
          <>
            <p className="text-pretty">{explain()}</p>
            {info.code && <SpaceCode code={info.code} />}
          </>
        )
      )}
    </section>
  );
}

/**
 * Copying runs through perform as well, which takes the text for success along with the action.
 */
function SpaceCode({ code }: { code: string }) {
  const { perform, busy } = useMatrixWorkspace();
  return (
    <div>
      <p className="flex flex-wrap items-center gap-x-2">
        空间核对码
        <code className="text-text-primary select-text">{code}</code>
        <Button
          size="xs"
          variant="ghost"
          aria-label="复制核对码"
          disabled={busy}
          onClick={() => void perform(copyAction(code), '已复制空间核对码')}
        >
          <Copy aria-hidden />
          复制
        </Button>
      </p>
      <p className="text-xs text-text-tertiary">此编号仅供管理员核对空间，不能用于登录或授权。</p>
    </div>
  );
}
