/*
 * Runs a keyword search on the service for the signed-in account and returns a handful of trimmed
 * hits. The query is checked before a session is asked for, then sent with the account's token,
 * and each entry of the answer is narrowed to known fields or dropped. A failure on the way leaves
 * as an error with a message fit to show, and the original is kept as its cause.
 */
import type { KnowledgeHit } from '../../../shared/account.ts';
import { cutText } from '../../../shared/cutText.ts';
import { withAccountSession } from '../../cloud/accountSession.ts';
import { bearer, fetchServiceBody, ServiceError } from '../../cloud/serviceClient.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { hideSecret } from '../../lib/masking.ts';

const MOST_HITS = 5;
const LONGEST_QUERY = 500;
const SIGN_IN_AGAIN = '请重新登录 Orvane。';
const NOT_AVAILABLE = '知识中心暂时无法检索，请稍后重试。';

/** The user reads the message as it stands. */
class KnowledgeSearchError extends Error {
  override readonly name = 'KnowledgeSearchError';
}

function checkKnowledgeQuery(query: unknown): string {
  const trimmed = typeof query === 'string' ? query.trim() : '';
  // Counted in UTF-16 units after trimming: 500 letters between spaces pass, while a query of
  // blanks fails like a missing one.
  if (trimmed && trimmed.length <= LONGEST_QUERY) return trimmed;
  throw new KnowledgeSearchError('请输入 1–500 个字符的检索关键词。');
}

function readHit(hit: unknown, accessToken: string): KnowledgeHit[] {
  if (!isObject(hit) || typeof hit['text'] !== 'string') return [];
  // The token is masked before the cut, since a cut through it would leave a part that a search
  // for the whole token misses.
  const textOf = (value: unknown, length: number) =>
    typeof value === 'string' ? cutText(hideSecret(value, accessToken, '[已隐藏]'), length) : '';
  // Numeric text is no number here, so a position of '3' stays the string '3', and an empty one
  // becomes null.
  const numberOf = (value: unknown) => (Number.isFinite(value) ? (value as number) : null);
  return [
    {
      title: textOf(hit['title'], 300),
      source: textOf(hit['source'], 500),
      library: textOf(hit['library'], 200),
      text: textOf(hit['text'], 4_000),
      score: numberOf(hit['score']),
      position: numberOf(hit['position']) ?? (textOf(hit['position'], 100) || null),
    },
  ];
}

async function searchKnowledgeCentre(accessToken: string, query: string): Promise<KnowledgeHit[]> {
  const { success, data } = await fetchServiceBody('/orvane/knowledge/search', {
    method: 'POST',
    headers: bearer(accessToken),
    body: JSON.stringify({ query, limit: MOST_HITS }),
  });
  const hits = success === true && isObject(data) ? data['hits'] : undefined;
  if (!Array.isArray(hits)) throw new KnowledgeSearchError(NOT_AVAILABLE);
  return hits.slice(0, MOST_HITS).flatMap((hit) => readHit(hit, accessToken));
}

/** Searches the public articles of the service for the signed-in account. */
export async function searchKnowledge(query: unknown): Promise<KnowledgeHit[]> {
  const keywords = checkKnowledgeQuery(query);
  try {
    const hits = await withAccountSession((token) => searchKnowledgeCentre(token, keywords));
    // An empty list is truthy and is returned; only a missing result leads to the request to sign
    // in.
    if (hits) return hits;
  } catch (cause) {
    const isRefused = cause instanceof ServiceError && cause.status === 401;
    throw new KnowledgeSearchError(isRefused ? SIGN_IN_AGAIN : NOT_AVAILABLE, { cause });
  }
  throw new KnowledgeSearchError('请先登录 Orvane。');
}
