/** The one place that tells what a provider's refusal means. */
import { isObject } from '../../shared/jsonObject.ts';
import { ModelError, type JsonObject, type Refused } from '../contracts.ts';
import type { Endpoint } from './modelCall.ts';
import { findWait } from './waits.ts';

/** The status of a failure that is told within an answer. */
export const WITHIN_ANSWER = 200;

export interface Failure {
  status: number;
  message: string;
  code: string;
  /** The size of the context, where it stands beside the message. */
  contextSize?: unknown;
  /** How long the provider wants no other request. */
  waitMs?: number | undefined;
  url?: string | undefined;
  keyRefusal?: string | undefined;
}

/** Reads the forms in which providers put errors, also those that arrive inside a stream. */
export function describeFailure(
  body: unknown,
  status: number,
  endpoint: Endpoint,
  headers = new Headers(),
): Failure {
  const record = Array.isArray(body) ? (body[0] as unknown) : body;
  const error = isObject(record) ? (record['error'] ?? record) : record;
  const details: JsonObject = isObject(error) ? error : { message: error };
  const text = (value: unknown) =>
    typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  const code = details['code'] ?? details['status_code'];
  // Some have numbers of their own.
  const isStatus = typeof code === 'number' && code >= 400 && code < 600;
  const message = withoutKeys(reasonIn(details), endpoint).slice(0, 600);
  return {
    status: isStatus ? code : status,
    message,
    contextSize: details['n_ctx'],
    waitMs: findWait(headers, details, message),
    code: [code, details['type'], details['status'], ...quotasIn(details)].map(text).join(' '),
    url: text(details['url']).startsWith('https://') ? text(details['url']) : undefined,
    keyRefusal: endpoint.keyRefusal,
  };
}

/** The name of a quota says whether a minute or the day is used up, whatever wait is named. */
function quotasIn({ details }: JsonObject): unknown[] {
  const infos = Array.isArray(details) ? details.filter(isObject) : [];
  return infos.flatMap(({ violations }) =>
    Array.isArray(violations) ? violations.filter(isObject).map(({ quotaId }) => quotaId) : [],
  );
}

/** The reason may be a text, a record, a list of refused fields, or that of the provider behind. */
function reasonIn(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return [...new Set(value.map(reasonIn))].filter(Boolean).join('; ');
  if (!isObject(value)) return '';
  const { message, detail, loc, metadata } = value;
  const other = value['msg'] ?? value['status_msg'] ?? value['errors'];
  const field = Array.isArray(loc) ? loc.join('.') : '';
  const passedOn = isObject(metadata) ? metadata['raw'] : '';
  return [field, message ?? detail ?? other, passedOn].map(reasonIn).filter(Boolean).join(': ');
}

/** Providers quote the refused key in their answers. */
function withoutKeys(message: string, endpoint: Endpoint): string {
  const secrets = [endpoint.key ?? '', ...Object.values(endpoint.headers)].filter(
    (secret) => secret.length >= 6,
  );
  const plain = secrets.reduce((text, secret) => text.replaceAll(secret, '•••'), message);
  return plain.replace(/\b(sk-|Bearer )[\w*.-]+/g, '$1•••');
}

const noCredits =
  /insufficient[_ ]?(user_)?(quota|balance|credits)|exceeded_current_quota|credit_balance|spend_limit|usage_limit_exceeded|billing_error|AccountOverdue|FreeTierOnly|积分不足|额度不足|余额不足|欠费|not enough quota|credit balance is too low/i;
/** An enterprise has no credits left, or the user has left it. */
const ofTeam = /billing_blocked|企业积分不足/;
/** What some call a quota is over within a minute. */
const perMinute = /throttling|allocated quota|per ?min|\b[rt]pm\b|rate.?limit|#token-limit/i;
/** Nobody waits until tomorrow. */
const perDay = /per.?day|byday|per 86400|\b[rt]pd\b|daily|当日|今日|每日/i;
/** Two makers have numbers of their own, at times with any status. */
const numbers: Record<string, 'busy' | 'credits' | 'context' | 'content' | 'key'> = {
  1002: 'busy',
  1004: 'key',
  1008: 'credits',
  1026: 'content',
  1027: 'content',
  1039: 'context',
  1113: 'credits',
  1261: 'context',
  1301: 'content',
  1302: 'busy',
  1303: 'busy',
  1305: 'busy',
  1312: 'busy',
  2049: 'key',
  2056: 'credits',
};
const loading = /loading model|model is (currently )?loading/i;

/** How providers say that a request is too long; the group is the limit, where they name it. */
const tooLong: readonly RegExp[] = [
  /maximum (?:context|prompt) length(?: is (\d+))?/i,
  /(\d+) maximum context length/i,
  /(?:prompt|input) is too long(?:: \d+ tokens > (\d+))?/i,
  /range of input length should be(?: \[\d+, ?(\d+))?/i,
  /exceeded model token limit(?: ?: ?(\d+))?/i,
  /input token count.*exceeds the maximum(?: number of tokens allowed \(?(\d+))?/i,
  /input tokens exceed(?:.*limit of (\d+))?/i,
  /exceeds the available context size(?: \((\d+))?/i,
  /context length of only (\d+)/i,
  /max_seq_len(?: \((\d+))?/i,
  /request body too large for .*?(?:(\d+) )?tokens/i,
  // The allowance of a minute, which this one request is above: no waiting helps.
  /request too large for .*(?:limit:? (\d+)), requested/i,
  /exceed max message tokens|reduce the length of the (?:messages|input)|too large for model with/i,
  /input (?:token )?length too long|max_tokens must be at least 1, got -|\bn_keep\b.*\bn_ctx\b/i,
  /prompt exceeds max length|prompt ?超长|no user query found/i,
  /context.?length|context (?:window|limit)|maximum context|exceed.context.size|tokens_limit_reached/i,
];
/** A smaller number in such a sentence is something else. */
const SMALLEST_CONTEXT = 1_000;
const passing =
  /overloaded|rate_limit|server_error|api_error|timeout|tool_use_failed|malformed_function_call|network_error/i;

const unable =
  /support|not enabled|unknown variant|unrecogni[sz]ed|not a multimodal|expected.{0,3}(text|string)|requires? --|不支持/i;
const pictures = /\bimages?\b|image_url|\bvision\b|multi-?modal|mmproj|图片|图像/i;
/** The fault lies in this one picture. */
const onePicture =
  /format|media.?type|mime|exceed|too (large|big|small|many)|at most|dimension|pixel|corrupt|process|decode|download|invalid.image|\bsize\b/i;
const tooMany = /too many|at most|maximum.{0,12}images|up to \d+ images/i;
const tools =
  /\btools?\b|\btool[ _](use|choice|calling)|function.?call|\bfunctions\b|工具|--jinja|函数调用/i;
const noTools = /\bsupport(ing)? (tools?|functions?)\b/i;
/** The fault lies in what one tool says of itself. */
const oneTool = /schema|tools?\W{0,2}\d|function_declarations|parameters|\bname\b/i;
const inspected =
  /inspection|content.?(filter|policy|management|moderation|exists)|violat\w+.*usage guidelines|censorship|limited access to this content|inappropriate|(?<!case.{0,3})sensitive|flagged|违规|(?<!大小写)敏感|不当|安全审核/i;
/** Here the account itself is refused, in similar words. */
const ofAccount =
  /(account|organi[sz]ation|team|project|access|key|address)s?:?([ _](is|was|has been))?[ _](flagged|suspended|blocked|restricted|disabled|banned)|账[号户](因|存在|违规)/i;

/** What another request could leave out. */
function findRefused(words: string, status: number): { refused?: Refused; isLasting?: boolean } {
  // The name of the model may speak of vision.
  if (noTools.test(words)) return { refused: 'tools', isLasting: true };
  const isUnable = unable.test(words);
  if (pictures.test(words) && tooMany.test(words)) return { refused: 'size' };
  if (pictures.test(words)) {
    return { refused: 'pictures', isLasting: isUnable && !onePicture.test(words) };
  }
  if (tools.test(words) && isUnable) return { refused: 'tools', isLasting: !oneTool.test(words) };
  if (status >= 500) return {};
  if (inspected.test(words) && !ofAccount.test(words)) return { refused: 'content' };
  return [400, 413, 415, 422].includes(status) ? { refused: 'form' } : {};
}

export const TOO_LONG = '对话太长，超出了模型的上下文';
const KEY_REFUSED = '模型服务没有接受 API Key，它可能填错了或已失效。';

export function refusedContent(reason = '。'): ModelError {
  const text = `内容没有通过模型服务的审核，可以修改消息后重新发送${reason}`;
  return new ModelError(text, 'other', { refused: 'content' });
}

export function toModelError(failure: Failure): ModelError {
  const status = failure.status === WITHIN_ANSWER ? 500 : failure.status;
  const { message, code, url, waitMs, keyRefusal = KEY_REFUSED } = failure;
  const all = `${code} ${message}`;
  const meaning = code
    .split(' ')
    .map((word) => numbers[word])
    .find(Boolean);
  const isOfTeam = ofTeam.test(all);
  const isLimited =
    meaning === 'busy' || (status === 429 && perMinute.test(all)) || (status === 402 && waitMs);
  if (!isLimited && (status === 402 || meaning === 'credits' || isOfTeam || noCredits.test(all))) {
    const reason = message.replace(/[。.]$/, '') || '模型服务的额度已用完';
    const wayOut = isOfTeam
      ? '可以在“企业管理”中选择由谁付费，也可以在“设置 → 模型”中换用其他模型服务。'
      : '充值后可以继续，也可以在“设置 → 模型”中换用其他模型服务。';
    return new ModelError(`${reason}。${wayOut}`, 'credits', { url, isOfTeam });
  }
  if (status === 401 || meaning === 'key') {
    return new ModelError(keyRefusal, 'sign-in');
  }
  const reason = message ? `：${message}` : '。';
  if (meaning === 'context' || tooLong.some((words) => words.test(all))) {
    const named = [...tooLong.map((words) => words.exec(all)?.[1]), failure.contextSize];
    const contextLimit = named.map(Number).find((tokens) => tokens >= SMALLEST_CONTEXT);
    return new ModelError(`${TOO_LONG}${reason}`, 'context', { contextLimit });
  }
  if (status >= 300 && status < 400) {
    return new ModelError('模型服务的地址会跳转到别处，请填写最终地址。', 'other');
  }
  const text = `模型服务返回错误（${status}）${reason}`;
  if (status === 429 && perDay.test(all)) {
    return new ModelError(`${text} 今天的用量已用完，可以先换用其他模型。`, 'other');
  }
  const isAskedToWait = waitMs !== undefined && (status === 402 || status >= 500);
  if (isLimited || status === 429 || isAskedToWait || loading.test(message)) {
    return new ModelError(text, 'temporary', { isBusy: true, waitMs });
  }
  const refusal = meaning === 'content' ? { refused: meaning } : findRefused(all, failure.status);
  if (refusal.refused === 'content') return refusedContent(reason);
  if (status === 413) return new ModelError(text, 'context', { refused: 'size' });
  const isPassing = status === 408 || status >= 500 || passing.test(code);
  if (isPassing && !refusal.isLasting) return new ModelError(text, 'temporary');
  if (status === 404) {
    const details = { ...refusal, isAbsent: true };
    return new ModelError(`模型服务没有这个地址或模型（404）${reason}`, 'other', details);
  }
  return new ModelError(text, 'other', refusal);
}
