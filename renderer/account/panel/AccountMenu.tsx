/*
 * Draws the account menu from `accountState`: the account row, a wallet block, the ways to earn or
 * buy points, and the general entries. Most clicks set a dialog kind that `AccountDialogs` then
 * draws, while settings sections go to the parent through `onSettings`. Shop and invitation
 * entries stay visible without an account, since `openWhenSignedIn` turns them into the sign-in
 * dialog. The plan name and the referral offer are asked for by the parts that show them, so
 * mounting the menu starts those requests.
 */
import {
  ArrowLeftRight,
  Brain,
  CalendarCheck,
  ChevronRight,
  CircleArrowUp,
  Gift,
  HardDrive,
  Import,
  LogIn,
  LogOut,
  type LucideIcon,
  MessageSquareText,
  Palette,
  Settings,
  Sprout,
  Ticket,
  UserPlus,
} from 'lucide-react';
import { type ComponentProps, useEffect } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { prefetchScreen } from '../../shell/navigation/prefetch.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../../shell/ui/DropdownMenu.tsx';
import { AccountAvatar } from '../profile/AccountAvatar.tsx';
import { openUpdateCard } from '../updates/updates.ts';
import { formatPoints } from '../shop/formats.ts';
import type { ShopView } from '../shop/offers.ts';
import { checkIn, openAccountSettings, openWhenSignedIn } from './accountActions.ts';
import {
  type AccountState,
  accountState,
  billingName,
  currentBilling,
  currentUser,
  displayName,
  openAccountDialog,
} from './accountState.ts';
import { loadPlanName, planName } from './planName.ts';
import { useReferrals } from './referrals.ts';

/**
 * The user is looked up at the click, not at drawing, so a session that ended while the menu was
 * open leads to sign-in instead of the shop.
 */
const openShop = (view: ShopView) => openWhenSignedIn({ kind: 'shop', view });

/** The entries of the account menu. They are drawn, and ask the service, only while it is open. */
export function AccountMenu({ onSettings }: { onSettings: (section?: string) => void }) {
  const state = useStore(accountState);
  // This is about a usable session, while the sign-out entry below tests `profile`. With an
  // expired session the menu can therefore offer both signing in again and signing out.
  const isSignedIn = currentUser(state) !== '';
  const version = desktopBridge.getVersion();
  // Gives the props that an entry spreads. `onSettings` is wrapped because, passed directly, it
  // would receive the click event as its section; without a section it gets undefined.
  const toSettings = (section?: string) => ({
    onClick: () => onSettings(section),
    ...prefetchScreen('/settings'),
  });
  return (
    <>
      <DropdownMenuItem
        title="账号设置"
        className="gap-2.5 py-1.5"
        onClick={() => void openAccountSettings()}
      >
        <AccountAvatar avatar={state.details?.avatar} large />
        <b className="flex-1 truncate text-md">{displayName(state)}</b>
        <ChevronRight aria-hidden />
      </DropdownMenuItem>
      <Wallet state={state} />
      <PointsEntries state={state} />
      <DropdownMenuSeparator />
      <Entry
        icon={Settings}
        label="设置"
        note={desktopBridge.platform === 'darwin' ? '⌘,' : 'Ctrl+,'}
        {...toSettings()}
      />
      {isSignedIn && (
        <Entry
          icon={Import}
          label="迁移会话记录"
          onClick={() => openAccountDialog({ kind: 'history import' })}
        />
      )}
      <Entry icon={Palette} label="外观" {...toSettings('app')} />
      <Entry
        icon={kindIcons.knowledge}
        label="知识中心"
        onClick={() => openAccountDialog({ kind: 'knowledge' })}
      />
      <Entry
        icon={Brain}
        label="记忆与进化"
        onClick={() => openAccountDialog({ kind: 'memory' })}
      />
      <Entry
        icon={MessageSquareText}
        label="意见反馈"
        onClick={() => openAccountDialog({ kind: 'feedback' })}
      />
      <Entry icon={HardDrive} label="存储空间管理" {...toSettings('storage')} />
      <Entry
        icon={CircleArrowUp}
        label="检查更新"
        note={version && `V${version}`}
        onClick={openUpdateCard}
      />
      <DropdownMenuSeparator />
      <Entry
        icon={isSignedIn ? ArrowLeftRight : LogIn}
        label={isSignedIn ? '切换账号' : '重新登录'}
        onClick={() => openAccountDialog({ kind: 'sign-in' })}
      />
      {/* This stays when the session has expired: nothing else takes its key off this computer. */}
      {state.profile && (
        <Entry
          icon={LogOut}
          label="退出登录"
          onClick={() => openAccountDialog({ kind: 'sign-out' })}
        />
      )}
    </>
  );
}

/**
 * Whatever `DropdownMenuItem` accepts, such as `onClick`, `disabled` or the prefetch props, is
 * passed through unchanged by `Entry`.
 */
interface EntryProps extends ComponentProps<typeof DropdownMenuItem> {
  icon: LucideIcon;
  label: string;
  note?: string;
}

function Entry({ icon: Icon, label, note, ...rest }: EntryProps) {
  return (
    <DropdownMenuItem {...rest}>
      <Icon aria-hidden />
      <span className="flex-1">{label}</span>
      {note && <span className="text-xs text-text-tertiary tabular-nums">{note}</span>}
    </DropdownMenuItem>
  );
}

/**
 * The order of the checks matters. An unreachable service is named first, so a lost connection is
 * not reported as an expired sign-in, and an expired session hides a balance that may still be in
 * the profile. The billing check comes last because it needs the profile.
 */
function Balance({ state }: { state: AccountState }) {
  if (state.isUnreachable) return '暂时无法连接';
  if (!state.profile || state.expired) return '登录已过期';
  if (state.profile.billing?.blocked) return '当前额度不可用';
  // At least two and at most four decimals: 12.5 becomes 12.50, and 1234.56789 becomes 1,234.5679.
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: 4 };
  return (
    <>
      {state.profile.balance.toLocaleString('zh-CN', digits)}
      <span className="sr-only"> 积分</span>
    </>
  );
}

/**
 * Shows plan and balance for whichever account pays. With a `teamId` the balance is labelled as
 * the company's and the billing lines are visible; otherwise the name of the billing account is
 * left to screen readers.
 */
function Wallet({ state }: { state: AccountState }) {
  const username = currentUser(state);
  const billing = currentBilling(state);
  const plan = useStore(planName);
  // Runs when the menu mounts and again when the user changes. Without a user there is nobody to
  // ask for.
  useEffect(() => {
    if (username) void loadPlanName(username);
  }, [username]);
  // The stored plan carries the name of its user. After a change of account the old plan no longer
  // matches, and a dash stands in until the new one arrives. The dash also appears after
  // `takeShopChange` has cleared the store.
  const planLabel = plan?.username === username ? plan.name : '—';
  return (
    <div className="my-1 rounded-md bg-background-secondary">
      <WalletEntry label="套餐" action="升级套餐" view="plans">
        {username || state.isUnreachable ? planLabel : '未登录'}
      </WalletEntry>
      <WalletEntry
        label={billing?.teamId ? '企业积分余额' : '积分余额'}
        action="购买积分"
        view="points"
      >
        <Balance state={state} />
      </WalletEntry>
      <div className={billing?.teamId ? 'px-2 pb-2 text-xs text-text-tertiary' : 'sr-only'}>
        {username && <p>当前计费账户：{billingName(state)}</p>}
        {billing?.teamId && <p>个人充值到账个人积分账户。</p>}
      </div>
      {billing?.blocked && (
        <p className="px-2 pb-2 text-xs text-text-warning">
          请到“资料库 › 企业知识库 › 企业管理”重新选择企业或切回个人积分。
        </p>
      )}
    </div>
  );
}

interface WalletEntryProps extends Pick<EntryProps, 'label' | 'children'> {
  action: string;
  view: ShopView;
}

/**
 * The whole row is one menu item, so a click on the label or the value opens the same shop view as
 * the action text.
 */
function WalletEntry({ label, action, view, children }: WalletEntryProps) {
  return (
    <DropdownMenuItem
      className="min-h-8 data-highlighted:bg-background-tertiary"
      onClick={() => openShop(view)}
    >
      <span className="shrink-0 text-text-secondary">{label}</span>
      <b className="flex-1 tabular-nums">{children}</b>
      <span className="shrink-0 text-xs text-text-info">{action}</span>
    </DropdownMenuItem>
  );
}

/**
 * Each entry here depends on its own data. The welcome gift shows only for `unbound` or
 * `available`, so it is gone once claimed, and check-in needs `rewards` with `checkinEnabled`.
 * Minimum 1 and maximum 5.5 give the note `+1.00~5.50`.
 */
function PointsEntries({ state }: { state: AccountState }) {
  const { details, rewards } = state;
  // Undefined until the summary arrives. The invitation note then uses its general wording, as it
  // also does for an offer of 0 points.
  const pointsPerFriend = useReferrals(currentUser(state)).summary?.points;
  return (
    <>
      {(details?.welcome === 'unbound' || details?.welcome === 'available') && (
        <Entry
          icon={Gift}
          label="领取 100 积分"
          note={details.wechatBound ? '注册礼' : '先绑定微信'}
          onClick={() => void openAccountSettings()}
        />
      )}
      <Entry
        icon={Ticket}
        label="积分加油站"
        note="兑换码与订单"
        onClick={() => openShop('orders')}
      />
      <Entry
        icon={UserPlus}
        label="去邀约"
        note={pointsPerFriend ? `${formatPoints(pointsPerFriend)} 积分/人` : '邀请好友'}
        onClick={() => openWhenSignedIn({ kind: 'invitation' })}
      />
      <Entry icon={Sprout} label="成长计划" note="查看套餐权益" onClick={() => openShop('plans')} />
      {rewards?.checkinEnabled &&
        (rewards.checkedInToday ? (
          <Entry icon={CalendarCheck} label="今日已签到" disabled />
        ) : (
          <Entry
            icon={CalendarCheck}
            label="每日签到"
            note={`+${rewards.checkinMinPoints.toFixed(2)}~${rewards.checkinMaxPoints.toFixed(2)}`}
            onClick={() => void checkIn()}
          />
        ))}
    </>
  );
}
