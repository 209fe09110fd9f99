/** The official accounts and companies that a user has connected, as core and window see them. */
import { isObject } from './jsonObject.ts';

export type ChannelPlatform = 'wechat' | 'wecom';
/** An administrator's scan, held by the cloud, or credentials that are kept on this computer. */
export type ChannelAuthorization = 'scan' | 'manual';

export interface ChannelAccount {
  /** Platform, authorization and account, joined by ":". */
  readonly key: string;
  readonly platform: ChannelPlatform;
  readonly authorization: ChannelAuthorization;
  /** The AppID or the id of the company. */
  readonly account: string;
  readonly name: string;
  readonly state: 'connected' | 'expired' | 'revoked';
  /** When it was last found to work, in Unix seconds. */
  readonly verified?: number;
}

export interface ChannelAccounts {
  readonly accounts: readonly ChannelAccount[];
  /** A source did not answer, so accounts may be missing or no longer as they are shown. */
  readonly incomplete: boolean;
}

type Request = (operation: string, data: Record<string, unknown>) => Promise<unknown>;

const sources = [
  { platform: 'wechat', authorization: 'scan', operation: 'scanStatus' },
  { platform: 'wechat', authorization: 'manual', operation: 'status' },
  { platform: 'wecom', authorization: 'scan', operation: 'scanStatus' },
  { platform: 'wecom', authorization: 'manual', operation: 'wecomStatus' },
] as const;
type Source = (typeof sources)[number];

const states = ['connected', 'expired', 'revoked'] as const;

function readAccounts({ platform, authorization }: Source, answer: unknown): ChannelAccount[] {
  const reply = isObject(answer) ? answer : {};
  const several = authorization === 'scan' ? reply['accounts'] : undefined;
  const single = reply['configured'] === true ? [reply] : [];
  const candidates: readonly unknown[] = Array.isArray(several) ? several : single;
  return candidates.filter(isObject).flatMap(({ account, name, state, verified }) => {
    if (typeof account !== 'string' || !account) return [];
    return {
      key: `${platform}:${authorization}:${account}`,
      platform,
      authorization,
      account,
      name: typeof name === 'string' && name ? name : account,
      // Whoever says something unknown has not said that it works.
      state:
        state === undefined ? 'connected' : (states.find((known) => known === state) ?? 'expired'),
      ...(typeof verified === 'number' && { verified }),
    };
  });
}

/** Asks all sources at once. Of one that fails, the accounts stay that are `known` already. */
export async function loadChannelAccounts(
  request: Request,
  known: readonly ChannelAccount[] = [],
): Promise<ChannelAccounts> {
  const answers = await Promise.allSettled(
    sources.map(async ({ authorization, operation, platform }) =>
      request(operation, authorization === 'scan' ? { platform } : {}),
    ),
  );
  const accounts = answers.flatMap((answer, index) => {
    const source = sources[index]!;
    if (answer.status === 'fulfilled') return readAccounts(source, answer.value);
    return known.filter(
      ({ platform, authorization }) =>
        platform === source.platform && authorization === source.authorization,
    );
  });
  return { accounts, incomplete: answers.some(({ status }) => status === 'rejected') };
}
