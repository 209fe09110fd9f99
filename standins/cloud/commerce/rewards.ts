/*
 * Serves the daily check-in and the invitation figures. A check-in is a credit booked under a key
 * with the day's number, and the status looks for the same key, so the ledger alone remembers who
 * has checked in. The referral figures are fixed examples that depend on the account's id.
 */
import { ok, Refusal, type Route, type Service, textOf } from '../contract.ts';
import { type Account, DEMO_EDITOR_ID, DEMO_ID, QUOTA_PER_POINT } from '../state.ts';

const CHECK_IN_MIN_POINTS = 5;
const CHECK_IN_MAX_POINTS = 20;
const POINTS_PER_FRIEND = 200;
/** The service's day begins at midnight in Beijing. */
const DAY_OFFSET_MS = 8 * 3_600_000;

const referralCodeOf = (account: Account) => `DEMO${account.id}`;

export function referralsOf(account: Account) {
  const invited = account.id === DEMO_ID ? 3 : 0;
  const agent = { enabled: true, code: 'DEMO-AGENT', invited: 12 };
  const commission = { earned: 128_600, paid: 100_000, balance: 28_600 };
  return {
    code: referralCodeOf(account),
    points: POINTS_PER_FRIEND,
    inviteePoints: 100,
    invited,
    rewarded: invited * POINTS_PER_FRIEND,
    ...(account.id === DEMO_EDITOR_ID && { agent: { ...agent, ...commission } }),
  };
}

export function rewardRoutes({ state, now }: Service): Route[] {
  // Numbers the days since 1970, changing at 16:00 UTC, which is midnight in Beijing.
  const today = () => Math.floor((now() + DAY_OFFSET_MS) / 86_400_000);

  function checkInStatus(account: Account) {
    const bounds = {
      min_quota: CHECK_IN_MIN_POINTS * QUOTA_PER_POINT,
      max_quota: CHECK_IN_MAX_POINTS * QUOTA_PER_POINT,
    };
    const checked_in_today = state.isBooked(account, `check-in:${today()}`);
    return ok({ stats: { checked_in_today, ...bounds }, ...bounds });
  }

  return [
    {
      method: 'GET',
      path: /^\/api\/status$/,
      credential: 'none',
      answer: () => ok({ checkin_enabled: true, register_enabled: true }),
    },
    {
      method: 'GET',
      path: /^\/api\/user\/checkin$/,
      credential: 'access',
      answer: ({ account }) => checkInStatus(account),
    },
    {
      method: 'POST',
      path: /^\/api\/user\/checkin$/,
      credential: 'access',
      answer: ({ account }) => {
        // The remainder runs from 0 to 15, so a check-in gives 5 to 20 points. On day 20,000
        // account 1 has 140,001 % 16 = 1 and gets 6. The same day and account give the same
        // number.
        const luck = (today() * 7 + account.id) % (CHECK_IN_MAX_POINTS - CHECK_IN_MIN_POINTS + 1);
        // The credit fails when the key is already booked, and this is what stops a second
        // check-in.
        if (!state.credit(account, CHECK_IN_MIN_POINTS + luck, `check-in:${today()}`)) {
          throw new Refusal(409, '今天已经签到过了。');
        }
        return checkInStatus(account);
      },
    },
    {
      method: 'GET',
      path: /^\/api\/user\/aff$/,
      credential: 'access',
      answer: ({ account }) => ok(referralCodeOf(account)),
    },
    {
      method: 'GET',
      path: /^\/orvane\/invite\/$/,
      credential: 'none',
      answer: ({ query }) => ({
        bytes: Buffer.from(`Orvane 演示邀请页\n邀请码：${textOf(query.get('code'))}\n`),
        type: 'text/plain; charset=utf-8',
      }),
    },
  ];
}
