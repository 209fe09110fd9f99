/*
 * Holds the checks and small helpers that the sharing code applies to values from windows and from
 * the service. Each check either returns the value in a narrowed type or throws a
 * ShareRequestError, so callers can use the result directly. Messages are rebuilt field by field
 * and then measured as a whole.
 */
import { hash } from 'node:crypto';
import { longestSharedText, redactSharedText } from '../../../shared/phoneSharing.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { ServiceError } from '../serviceClient.ts';

export const LONGEST_NAME = 100;
const MOST_MESSAGES = 200;
/**
 * Counted in bytes of the JSON text, so quotes and field names add to it and a Chinese character
 * takes three.
 */
const LONGEST_MESSAGES = 190_000;

/** A refusal whose text the window shows as it is. */
export class ShareRequestError extends ServiceError {
  constructor(message = '共享参数无效，请刷新后重试。') {
    // Status 400 keeps these refusals apart from the 403 and 404 on which exchangeMessages drops a
    // grant.
    super(message, 400);
    this.name = 'ShareRequestError';
  }
}

/**
 * Rounded down, in the unit that expiresAt and leaseUntil use.
 */
export const nowInSeconds = (): number => Math.floor(Date.now() / 1_000);

export const sha256 = (text: string): string => hash('sha256', text);

export function checkLinkId(value: unknown): string {
  // Letters, digits and _ . : - pass, up to 128 of them. The names . and .. are refused, while
  // a..b passes.
  const isId = typeof value === 'string' && /^(?!\.{1,2}$)[\w.:-]{1,128}$/.test(value);
  if (!isId) throw new ShareRequestError();
  return value;
}

/** Lets only text pass that has nothing left to hide. */
export function checkSharedText(value: unknown, limit: number): string {
  // Text that redaction would alter is refused rather than quietly changed, so what the user
  // agreed to is what goes out.
  const isShareable =
    typeof value === 'string' &&
    value !== '' &&
    value.length <= limit &&
    redactSharedText(value) === value;
  if (!isShareable) throw new ShareRequestError('请检查所选文字的长度、路径和敏感内容。');
  return value;
}

export interface SharedMessage {
  role: 'user' | 'assistant';
  id: string;
  content: string;
}

function checkSharedMessage(value: unknown): SharedMessage {
  const { role, id, content } = isObject(value) ? value : ({} as JsonObject);
  if (role !== 'user' && role !== 'assistant') throw new ShareRequestError();
  // Builds a new object, so extra fields such as a creation time are left behind.
  return { role, id: checkLinkId(id), content: checkSharedText(content, longestSharedText) };
}

export function checkSharedMessages(value: unknown): SharedMessage[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MOST_MESSAGES) {
    throw new ShareRequestError('请选择 1 至 200 条可见消息。');
  }
  const messages = value.map(checkSharedMessage);
  if (Buffer.byteLength(JSON.stringify(messages)) > LONGEST_MESSAGES) {
    throw new ShareRequestError('所选内容过长，请分批同步。');
  }
  return messages;
}

/**
 * Just an empty list is optional; a missing value still fails in checkSharedMessages.
 */
export const checkOptionalMessages = (value: unknown): SharedMessage[] =>
  Array.isArray(value) && value.length === 0 ? [] : checkSharedMessages(value);

/** The session that a window speaks of, as far as the phone's rights hang on it. */
export interface ShareContext {
  sessionId: string;
  workingDir: string;
  project: string;
}

/**
 * Anything but text counts as no folder or project, which still allows sharing messages but not
 * reports.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function readShareContext({ sessionId, workingDir, project }: JsonObject): ShareContext {
  return {
    sessionId: checkLinkId(sessionId),
    workingDir: textOf(workingDir),
    project: textOf(project),
  };
}
