import type { MethodTable } from './contracts.ts';

/** What screens ask before they offer something that this agent does not have. */
export const absentFeatures: MethodTable = {
  'providers/catalog/list': async () => ({ providers: [] }),
};
