/*
 * Reads an account's invitation summary for a component and builds the link for an invitation
 * code. A failure becomes an `error` text instead of a rejection, so the hook has one kind of
 * answer to store.
 */
import { useEffect, useState } from 'react';
import type { ReferralSummary } from '../../../shared/commerce.ts';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';

const UNAVAILABLE = '暂时无法读取邀请信息';

interface Referrals {
  summary?: ReferralSummary;
  error?: string;
}

export const inviteLink = (code: string): string =>
  `${appConfig.get('serviceOrigin') ?? ''}/orvane/invite/?code=${encodeURIComponent(code)}`;

async function fetchReferrals(username: string): Promise<Referrals> {
  // A rejected call becomes null and so ends in the general text, while an error that was answered
  // keeps its own.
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
  // Just after `username` or `attempt` changes, the state still holds the former answer. Going
  // from attempt 0 to 1 thus gives an empty object until the new answer is in.
  return read?.username === username && read.attempt === attempt ? read : {};
}
