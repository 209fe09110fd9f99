/*
 * Offers the two delegation views through dynamic imports, so this module does not statically
 * depend on either.
 */
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import type { DelegationViews } from '../../workspace/delegation.ts';

export const delegationViews: DelegationViews = {
  TeamPanel: atFirstUse(async () => (await import('./TeamPanel.tsx')).TeamPanel),
  SubagentPane: atFirstUse(async () => (await import('./SubagentPane.tsx')).SubagentPane),
};
