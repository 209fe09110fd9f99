import type { JsonRecord } from '../../lib/checks.ts';
import { type SorvelClientHooks, SorvelError, type SorvelOrders } from './contracts.ts';

export interface SorvelToolEntry {
  name: string;
  description: string;
  inputSchema: JsonRecord;
  annotations: { readOnlyHint: boolean; destructiveHint: boolean; openWorldHint: true };
}

export interface SorvelCatalog {
  brand: string;
  tools: SorvelToolEntry[];
}

/** One site's tools for one key. */
export class SorvelMcpClient {
  readonly site: string;

  constructor(site: string, _key: string, _orders: SorvelOrders, _hooks: SorvelClientHooks) {
    this.site = site;
  }

  catalog(): Promise<SorvelCatalog> {
    return Promise.reject(new SorvelError('Sorvel还不能使用。'));
  }

  /** The data of a tool that changes nothing. */
  query(_name: string, _args: JsonRecord): Promise<unknown> {
    return Promise.reject(new SorvelError('Sorvel还不能使用。'));
  }

  /** The JSON of a tool's result; what changes or costs anything needs the user's consent. */
  invoke(_name: string, _args: unknown): Promise<string> {
    return Promise.reject(new SorvelError('Sorvel还不能使用。'));
  }
}
