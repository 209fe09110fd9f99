import { ownerIdOf } from '../../shared/account.ts';
import { withAccountSession } from '../cloud/accountSession.ts';
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import { type OwnerContext, verifySignedInUser } from '../cloud/owner.ts';
import { isWorkbenchOperation } from '../cloud/workbench/areas.ts';
import { handOverDraft, takeDraftReceipt } from '../cloud/workbench/draftHandOff.ts';
import { runWorkbenchCall } from '../cloud/workbench/gateway.ts';
import { uploadMatrixPart } from '../cloud/workbench/matrixUploads.ts';
import { migrateWorkbench } from '../cloud/workbench/migration.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { withMessageBoxWindow } from './messageBoxes.ts';
import type { ChatCaller, SomeMessages, SomeOperations } from './serve.ts';

const LONGEST_DRAFT = 32_000;

/** Fails unless the service knows the signed-in account by the name that the window gives. */
export async function confirmOwner(
  caller: ChatCaller,
  username: unknown,
  signedOut = '请先登录 Orvane。',
): Promise<OwnerContext> {
  const revision = accountRevision();
  const assertActive = () => {
    caller.assertAuthorized();
    assertAccountRevision(revision);
  };
  const profile = await withAccountSession((token) =>
    verifySignedInUser(caller, username, revision, token),
  );
  if (!profile) throw new Error(signedOut);
  assertActive();
  return { owner: ownerIdOf(profile), assertActive };
}

export const workbenchHandlers = {
  orvaneWorkbenchRequest: (caller, area, operation, payload, username) => {
    if (!isWorkbenchOperation(area, operation) || !isObject(payload)) {
      throw new Error('工作台请求无效');
    }
    const call = { caller, area, operation, payload, username, revision: accountRevision() };
    return withMessageBoxWindow(caller.window, () => runWorkbenchCall(call));
  },
  orvaneMatrixPart: ({ page }, part, bytes) => uploadMatrixPart(page, part, bytes),
  orvaneMigrateWorkbench: async (caller, username) => {
    const { owner, assertActive } = await confirmOwner(caller, username);
    await migrateWorkbench(caller.page, owner, assertActive);
  },
  orvaneWorkbenchDraft: async (caller, username, text, foreign?) => {
    if (typeof text !== 'string' || !text.trim() || text.length > LONGEST_DRAFT) {
      throw new Error('任务内容无效');
    }
    await confirmOwner(caller, username);
    await handOverDraft(caller.window, text, foreign === true);
  },
} satisfies SomeOperations;

export const workbenchMessages = {
  orvaneDraftReceipt: ({ window }, id, accepted) => takeDraftReceipt(window.id, id, accepted),
} satisfies SomeMessages;
