/*
 * Asks the service which rewards are switched on, fetches details only for those, and turns quota
 * into points; a separate call does the check-in itself. A failed request rejects the whole call,
 * since nothing here catches it.
 */
import { QUOTA_PER_POINT, type RewardsStatus } from '../../shared/account.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { bearer, fetchServiceBody } from './serviceClient.ts';

const recordOf = (value: unknown): JsonObject => (isObject(value) ? value : {});
/**
 * A missing or non-numeric quota counts as 0 points.
 */
const pointsOf = (quota: unknown) => (typeof quota === 'number' ? quota / QUOTA_PER_POINT : 0);

export async function fetchRewardsStatus(accessToken: string): Promise<RewardsStatus> {
  // This request carries no token; its flags decide which authorised ones follow.
  const status = recordOf((await fetchServiceBody('/api/status'))['data']);
  const checkinEnabled = status['checkin_enabled'] === true;
  const registrationEnabled = status['register_enabled'] === true;
  const fetchData = async (path: string) =>
    (await fetchServiceBody(path, { headers: bearer(accessToken) }))['data'];
  // Both run at once. A feature that is off costs no request, and its empty record or null ends as
  // false, 0 or null below.
  const [checkin, code] = await Promise.all([
    checkinEnabled ? fetchData('/api/user/checkin').then(recordOf) : recordOf(null),
    registrationEnabled ? fetchData('/api/user/aff') : null,
  ]);
  const stats = recordOf(checkin['stats']);
  return {
    checkinEnabled,
    checkedInToday: stats['checked_in_today'] === true,
    checkinMinPoints: pointsOf(checkin['min_quota'] ?? stats['min_quota']),
    checkinMaxPoints: pointsOf(checkin['max_quota'] ?? stats['max_quota']),
    registrationEnabled,
    referralCode: typeof code === 'string' && code ? code : null,
  };
}

export function checkIn(accessToken: string): Promise<JsonObject> {
  const headers = bearer(accessToken);
  return fetchServiceBody('/api/user/checkin', { method: 'POST', headers, body: '{}' });
}
