import type { BillingAccount } from './account.ts';
import { isObject } from './jsonObject.ts';

/** A document's text may have this many UTF-16 units. */
export const knowledgeTextLimit = 24_000;

export type EnterpriseRole = 'owner' | 'editor' | 'reader';

/** Unix seconds, Unix milliseconds or a date text; `parseServiceTime` reads it. */
export type ServiceTime = number | string;

export interface EnterpriseListing {
  readonly teams: readonly EnterpriseTeam[];
  /** An enterprise created the account for one of its employees. */
  readonly isStaff: boolean;
  readonly billing?: BillingAccount | undefined;
  readonly personalBalance?: number | undefined;
}

/** An enterprise as the signed-in account sees it. */
export interface EnterpriseTeam {
  readonly id: string;
  readonly name: string;
  readonly role: EnterpriseRole;
  readonly projects: readonly EnterpriseProject[];
  readonly members: readonly EnterpriseMember[];
  /** There when the enterprise has shared points that this account may bill to. */
  readonly wallet?: EnterpriseWallet | undefined;
  readonly history: readonly EnterpriseHistoryEntry[];
}

export interface EnterpriseProject {
  readonly id: string;
  readonly name: string;
  readonly documents: readonly EnterpriseDocument[];
}

export interface EnterpriseDocument {
  readonly id: string;
  readonly title: string;
  /** Where the text came from; may be empty. */
  readonly source: string;
  /** How many indexed pieces the text was cut into. */
  readonly chunks: number;
  readonly uploadedBy?: string | undefined;
  readonly uploadedAt?: ServiceTime | undefined;
}

export interface EnterpriseMember {
  readonly uid: string;
  readonly username: string;
  readonly role: EnterpriseRole;
  /** The points this member used on the enterprise's account. */
  readonly spent?: number | undefined;
}

/** All amounts are points. */
export interface EnterpriseWallet {
  readonly balance: number;
  /** What is not reserved yet: the owner may take it back. */
  readonly available: number;
  readonly spent: number;
  /** The signed-in account bills to this wallet now. */
  readonly active: boolean;
}

export interface EnterpriseHistoryEntry {
  readonly actor: string;
  readonly actorName?: string | undefined;
  /** The name of the operation that was made. */
  readonly action: string;
  readonly at: ServiceTime;
}

export interface EnterpriseDocumentText {
  /** Goes back with an edit, which is refused when another came first. */
  readonly revision: string;
  readonly title: string;
  readonly source: string;
  readonly text: string;
}

export interface EnterpriseSearchHit {
  readonly title: string;
  readonly source: string;
  /** The number of the piece. */
  readonly position: number | null;
  readonly text: string;
}

export function readEnterpriseListing(answer: unknown): EnterpriseListing {
  if (!isObject(answer) || !Array.isArray(answer['teams'])) {
    throw new Error('企业资料返回格式有误，请重试。');
  }
  return { ...answer, teams: answer['teams'], isStaff: answer['isStaff'] === true };
}

export function readEnterpriseDocumentText(answer: unknown): EnterpriseDocumentText {
  const { revision, title, source, text } = isObject(answer) ? answer : {};
  if (
    typeof revision !== 'string' ||
    typeof title !== 'string' ||
    typeof source !== 'string' ||
    typeof text !== 'string'
  ) {
    throw new Error('暂时无法读取资料正文。');
  }
  return { revision, title, source, text };
}

export function readEnterpriseSearchHits(answer: unknown): readonly EnterpriseSearchHit[] {
  const hits = isObject(answer) && answer['hits'];
  if (!Array.isArray(hits)) throw new Error('检索结果格式有误，请重试。');
  return hits;
}

const FIRST_MILLISECONDS = 1_000_000_000_000;

/** Finds no date in a time that is absent, empty, 0 or not valid. */
export function parseServiceTime(time: ServiceTime | null | undefined): Date | undefined {
  if (!time) return undefined;
  const isSeconds = typeof time === 'number' && time < FIRST_MILLISECONDS;
  const date = new Date(isSeconds ? time * 1_000 : time);
  return Number.isNaN(date.getTime()) ? undefined : date;
}
