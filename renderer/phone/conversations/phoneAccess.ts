import { type AccountProfile, ownerIdOf } from '../../../shared/account.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, useStore } from '../../lib/store.ts';
import {
  hasLostAccess,
  type PhoneChatAccount,
  type PhoneChatConfig,
  phoneChatRequest,
} from './phoneChat.ts';

const RELOAD_MS = 60_000;

/** While neither member is there, the first check runs. */
interface PhoneChatAccess {
  readonly access?: { readonly account: PhoneChatAccount; readonly config: PhoneChatConfig };
  /** Why there is no access. */
  readonly issue?: string;
}

const phoneAccess = createStore<PhoneChatAccess>({});
const ask = latestOnly();

export const usePhoneChatAccess = (): PhoneChatAccess => useStore(phoneAccess);

const toPhoneChatAccount = (profile: AccountProfile): PhoneChatAccount => ({
  username: profile.username,
  owner: ownerIdOf(profile),
  spaceId: profile.billing?.teamId ?? null,
});

/** Screens hang on the identity of the account, so a mere reload keeps it. */
function keepKnown(account: PhoneChatAccount): PhoneChatAccount {
  const known = phoneAccess.get().access?.account;
  return known && JSON.stringify(known) === JSON.stringify(account) ? known : account;
}

async function readAccess(isLatest: () => boolean): Promise<PhoneChatAccess> {
  const profile = await desktopBridge.orvaneGetProfile();
  if (!profile) return { issue: '登录 Orvane 后可查看手机会话。' };
  if (profile.billing?.blocked) return { issue: '当前空间不可用，请重新选择。' };
  const account = keepKnown(toPhoneChatAccount(profile));
  const known = phoneAccess.get().access?.account;
  const isOther = known && (known.owner !== account.owner || known.spaceId !== account.spaceId);
  if (isOther && isLatest()) phoneAccess.set({});
  const config = await phoneChatRequest<PhoneChatConfig>(account, 'models');
  const isOpen = !config.blocked && (config.durableChat || config.durableHistory);
  return isOpen ? { access: { account, config } } : { issue: '当前空间未开通手机会话。' };
}

async function load(): Promise<void> {
  const isLatest = ask();
  const next = await readAccess(isLatest).catch((error: unknown): PhoneChatAccess => {
    const { access } = phoneAccess.get();
    // A lost answer takes no conversation off the screen.
    if (access && !hasLostAccess(error)) return { access };
    const text = error instanceof Error ? error.message : '';
    return { issue: text || '暂时无法读取手机会话。' };
  });
  if (!isLatest()) return;
  // What has not changed is not drawn again.
  if (JSON.stringify(next) !== JSON.stringify(phoneAccess.get())) phoneAccess.set(next);
}

/** Begins anew, for whoever is shown an issue. */
export function refreshPhoneAccess(): void {
  phoneAccess.set({});
  void load();
}

/** Keeps the access up to date until the returned function is called. */
export function followPhoneAccess(): () => void {
  const look = () => {
    if (!document.hidden) void load();
  };
  const timer = setInterval(look, RELOAD_MS);
  window.addEventListener('focus', look);
  document.addEventListener('visibilitychange', look);
  const stops = [
    // Mostly it is still the same account, and somebody may be writing to a conversation.
    listenAppEvent(appEvents.BILLING_CHANGED, () => void load()),
    desktopBridge.onAccessDefaultChanged(() => void load()),
    listenAppEvent(appEvents.PHONE_ACCESS_EXPIRED, () => {
      // This drops the answers that are on their way.
      ask();
      phoneAccess.set({ issue: '登录或空间权限已变化，请重新加载。' });
    }),
  ];
  void load();
  return () => {
    ask();
    clearInterval(timer);
    window.removeEventListener('focus', look);
    document.removeEventListener('visibilitychange', look);
    stops.forEach((stop) => stop());
  };
}
