import type { JsonObject } from '../../../shared/jsonObject.ts';
import type { PublishingCall } from './publishing/publishingOperations.ts';

/**
 * Runs an operation of the cloud's channel area for the signed-in user. A `ServiceError` 401 must
 * reach the caller as it is, since the session is then renewed.
 */
export type ChannelAuthRelay = (operation: string, data: JsonObject) => Promise<unknown>;

export interface ChannelCall extends PublishingCall {
  operation: string;
  /** Absent when there is no session with the cloud. */
  relay?: ChannelAuthRelay;
}

/** Answers what the caller gets, or throws an error whose text the user may read. */
export type ChannelWork = (call: ChannelCall) => unknown;
