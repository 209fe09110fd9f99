import { z } from 'zod';
import type { MethodTable } from './contracts.ts';

const nothing = {
  providers: 0,
  extensions: 0,
  sessions: 0,
  skills: 0,
  projects: 0,
  preferences: 0,
};

/** What programs ask before they offer something that this agent does not have. */
export const absentFeatures: MethodTable = {
  'providers/catalog/list': async () => ({ providers: [] }),
  'providers/setup/catalog/list': async () => ({ providers: [] }),
  async 'providers/catalog/template'(params) {
    const { providerId } = z.object({ providerId: z.string() }).parse(params);
    throw new Error(`没有模型服务“${providerId}”的模板。`);
  },
  'onboarding/import/scan': async () => ({ candidates: [] }),
  'onboarding/import/apply': async () => ({ imported: nothing, skipped: nothing }),
};
