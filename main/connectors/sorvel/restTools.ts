import { type SorvelClientHooks, SorvelError, type SorvelOrders } from './contracts.ts';

/** Runs one of the main site's older tools and answers its JSON. */
export type SorvelRestTools = (name: string, args: object) => Promise<string>;

export function runLegacySorvelTool(
  _key: string,
  _records: SorvelOrders,
  _hooks: SorvelClientHooks,
): SorvelRestTools {
  return async () => {
    throw new SorvelError('不支持该Sorvel工具。');
  };
}
