import type { AccountProfile } from '../../../shared/account.ts';
import type { ChatCaller } from '../../bridge/serve.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import type { OwnerContext } from '../owner.ts';

/** A window's request, tied to the account that was signed in when it came. */
export interface WorkbenchCall {
  caller: ChatCaller;
  area: string;
  operation: string;
  payload: JsonObject;
  username: string;
  revision: number;
}

export interface OwnerCall extends WorkbenchCall, OwnerContext {}

/** The service has confirmed the user. `assertActive` also looks at the window. */
export interface SessionCall extends OwnerCall {
  token: string;
  profile: AccountProfile;
  /** Asks an area of the service as this user, unless the window or the account has gone. */
  remote: (area: string, action: string, data: JsonObject) => Promise<unknown>;
}

interface RouteBase {
  area: string;
  /** Without these the route takes every operation of the area that no earlier one takes. */
  operations?: readonly string[];
}

/** Work on this computer alone, for the account whose profile a window has read. */
interface OwnerRoute extends RouteBase {
  needs: 'owner';
  run: (call: OwnerCall) => unknown;
}

/** Runs once more after a renewal when it throws a `ServiceError` 401. */
export interface SessionRoute extends RouteBase {
  needs: 'session';
  run: (call: SessionCall) => unknown;
  /** One request to the service and no work here: a profile that was fetched before will do. */
  isPassedOn?: true;
  /** When set, a failure is answered in its own words, else in these, and nothing runs twice. */
  failure?: string;
}

/** What `run` answers is the window's result; a `ServiceError` keeps its text on the way. */
export type LocalRoute = OwnerRoute | SessionRoute;
