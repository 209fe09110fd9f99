import type { JsonObject } from '../../../shared/jsonObject.ts';

/** The user reads the message as it stands. */
export class SorvelError extends Error {
  override readonly name = 'SorvelError';
}

/** What became of a submission; it keeps an equal one from being sent again. */
export interface SorvelOrderRecord {
  /** Milliseconds since the epoch. */
  at: number;
  /** `status` is "unknown" until the service has answered. */
  data: JsonObject;
}
export type SorvelOrders = Record<string, SorvelOrderRecord>;

/** How long an equal submission is answered with the earlier one. */
export const ORDER_MEMORY_MS = 86_400_000;

export interface ModelChooserOption {
  /** What the chooser answers: a whole number of at least 0. */
  id: number;
  name: string;
  description: string;
  /** The cost in points. */
  cost: number;
  /** Shown in place of the cost. */
  priceLabel?: string;
  /** Why it cannot be chosen; empty when it can. */
  disabled?: string;
  /** Points for an hour. */
  rate?: number;
}

export interface ModelChooserRequest {
  /** "选择视频模型" unless given. */
  title?: string;
  site: string;
  /** The job in one line. */
  spec: string;
  /** Points available. */
  balance: number;
  options: readonly ModelChooserOption[];
}

/** Answers the chosen option's id, or nothing when the user has chosen none. */
export type ModelChooser = (request: ModelChooserRequest) => Promise<number | undefined>;

/** What a connection lends to those that talk to the service for it. */
export interface SorvelClientHooks {
  chooseVideo: ModelChooser;
  /** Asked before each request and after each answer. */
  active: () => boolean;
  /** Whether the call's answer is still waited for; asked once more before anything is paid. */
  isWanted: () => boolean;
  /** Stores all records of the component; needed after each change of them. */
  save: (records: SorvelOrders) => Promise<void>;
  /** True only when the user has agreed. */
  approve: (message: string, detail: string) => Promise<boolean>;
}

/** Asks a tool that changes nothing and answers its data. */
export type SorvelQuery = (name: string, args: JsonObject) => Promise<unknown>;

/** A paid job as the user has planned it in the chooser. */
export interface SorvelPlan {
  /** The box that asks for consent shows this. */
  detail: string;
  /** Called after the consent: fails when price, stock or balance have changed. */
  verify: () => Promise<void>;
}

/** `assertLive` fails once the connection or the request that it serves has ended. */
export interface Planning {
  /** Shown in the chooser. */
  site: string;
  query: SorvelQuery;
  chooser: ModelChooser | undefined;
  assertLive: () => void;
}
