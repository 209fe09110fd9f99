/**
 * Gives each account type its shown name and its list operation.
 */
export const accountTypes = {
  1: { name: '达人', operation: 'creators' },
  2: { name: '流量', operation: 'traffic' },
} as const;
