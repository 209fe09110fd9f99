/*
 * Sends a tool call to either the library or the enterprise tools and hands them the functions
 * with which they reach the service. All of it runs inside workForAccount, bound to the account
 * revision the caller passes in. Enterprise edits additionally come back here to ask the user for
 * consent in a dialog.
 */
import { assertAccountRevision } from '../../cloud/accountSwitch.ts';
import { confirmWithin } from '../../connectors/confirmWithin.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { workForAccount } from '../accountWork.ts';
import { isEnterpriseKnowledgeTool, runEnterpriseKnowledgeTool } from './enterpriseTools.ts';
import { isLibraryTool, runLibraryTool } from './libraryTools.ts';

function confirmSaving(detail: string, gaveUp: AbortSignal): Promise<boolean> {
  const title = 'Orvane · 企业知识库';
  const message = '保存对这篇企业知识库文档的修改？';
  return confirmWithin({ title, message, detail, agree: '保存修改' }, gaveUp);
}

export const isAccountTool = (name: unknown): name is string =>
  typeof name === 'string' && (isLibraryTool(name) || isEnterpriseKnowledgeTool(name));

/**
 * Runs a library or enterprise tool for the account that was signed in at `revision`. An edit that
 * nobody has agreed to when the agent `gaveUp` is not saved.
 */
export function runAccountTool(
  revision: number,
  name: string,
  args: JsonObject,
  gaveUp: AbortSignal,
): Promise<unknown> {
  return workForAccount(revision, async ({ request, download }) => {
    if (isLibraryTool(name)) {
      return runLibraryTool(name, args, {
        list: () => request('library', 'list', {}),
        download: (id) => download('library', 'download', { id }),
      });
    }
    if (!isEnterpriseKnowledgeTool(name)) throw new Error('未知的资料库工具或参数无效。');
    return runEnterpriseKnowledgeTool(name, args, {
      request: (action, data) => request('enterprise', action, data),
      confirm: async (detail) => {
        // Checked before the dialog and again after it, because the account can change while the
        // user is deciding. Consent given under one account must not count for another.
        assertAccountRevision(revision);
        const isConfirmed = await confirmSaving(detail, gaveUp);
        assertAccountRevision(revision);
        return isConfirmed;
      },
    });
  });
}
