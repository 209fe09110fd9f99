/*
 * Forwards cloud document and preview browser requests to their views, handing the former a
 * callback that confirms the named account's owner when the view asks for it.
 */
import { handleCloudDocAction } from '../views/cloudDocViews.ts';
import { handlePreviewBrowser } from '../views/previewBrowser.ts';
import type { SomeOperations } from './serve.ts';
import { confirmOwner } from './workbenchHandlers.ts';

export const viewHandlers = {
  cloudDoc: (caller, request) =>
    handleCloudDocAction(caller.window, request, async (username) => {
      return (await confirmOwner(caller, username, '请重新登录 Orvane。')).owner;
    }),
  previewBrowser: ({ window }, request) => handlePreviewBrowser(window, request),
} satisfies SomeOperations;
