import type { IncomingHttpHeaders } from 'node:http';

export interface ServiceRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export interface ServiceReply {
  status?: number;
  headers?: Record<string, string>;
  /** Anything but text and bytes is sent as JSON. */
  body: unknown;
}

/** Plays one outside service. It keeps what was done to it, so that tests can look. */
export interface Double {
  /** What the application asks; requests to it come here. */
  origin: string;
  /** Further origins at which the same service answers. */
  aliases?: readonly string[];
  /** The connector's name and what to enter there, for whoever tries it by hand. */
  credentials?: string;
  /** What the application must be told besides the origin map: variables of its environment. */
  settings?: Record<string, string>;
  /** The variable that tells the application where this double listens, where no map can. */
  addressSetting?: string;
  answer: (request: ServiceRequest) => ServiceReply | Promise<ServiceReply>;
  stop?: () => void | Promise<void>;
}
