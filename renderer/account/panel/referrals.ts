import { useEffect, useState } from 'react';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';

const UNAVAILABLE = '暂时无法读取邀请信息';

export interface ReferralSummary {
  code: string;
  /** For each friend who registers. */
  points: number;
  /** What the friend gets. */
  inviteePoints: number;
  invited: number;
  rewarded: number;
  /** Only for resellers. Money is in fen. */
  agent?: {
    enabled: boolean;
    code: string;
    invited: number;
    earned: number;
    paid: number;
    balance: number;
  };
}

interface Referrals {
  summary?: ReferralSummary;
  error?: string;
}

export const inviteLink = (code: string): string =>
  `${appConfig.get('serviceOrigin') ?? ''}/orvane/invite/?code=${encodeURIComponent(code)}`;

export const formatPoints = (points: number): string => points.toLocaleString('zh-CN');

async function fetchReferrals(username: string): Promise<Referrals> {
  const answer = await desktopBridge.orvaneCommerce(username, 'referrals', {}).catch(() => null);
  if (answer?.error || !answer?.result) return { error: answer?.error || UNAVAILABLE };
  return { summary: answer.result as ReferralSummary };
}

/** Neither summary nor error while they are read. Asks anew for each `attempt`. */
export function useReferrals(username: string, attempt = 0): Referrals {
  const [read, setRead] = useState<Referrals & { username: string; attempt: number }>();
  useEffect(() => {
    if (!username) return;
    let isWanted = true;
    void fetchReferrals(username).then((answer) => {
      if (isWanted) setRead({ ...answer, username, attempt });
    });
    return () => void (isWanted = false);
  }, [username, attempt]);
  return read?.username === username && read.attempt === attempt ? read : {};
}
