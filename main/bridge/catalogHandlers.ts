/*
 * Passes a window's requests for notices, catalogs and the media package on to the cloud modules.
 * Only the media request is checked here, before the home folder and the revision are handed on.
 */
import { app } from 'electron';
import { fetchAppCatalog } from '../cloud/catalogs/apps.ts';
import { provideMediaPackage } from '../cloud/catalogs/mediaPackage.ts';
import { fetchNotices } from '../cloud/catalogs/notices.ts';
import { fetchSkillCatalog } from '../cloud/catalogs/skills.ts';
import type { SomeOperations } from './serve.ts';

/** What the cloud publishes for everybody. */
export const catalogHandlers = {
  getOrvaneNotices: fetchNotices,
  orvaneGetAppCatalog: (_caller, id?) => fetchAppCatalog(id),
  orvaneGetSkillCatalog: (_caller, ids?) => fetchSkillCatalog(ids),
  orvaneMediaSkill: (_caller, revision, operation) => {
    // Only two words are let through, so a mistyped operation cannot pass for 'install' in the
    // comparison below.
    if (!Number.isSafeInteger(revision) || (operation !== 'check' && operation !== 'install')) {
      throw new Error('无效的技能请求');
    }
    return provideMediaPackage(app.getPath('home'), revision, operation === 'check');
  },
} satisfies SomeOperations;
