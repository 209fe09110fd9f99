/*
 * Maps the dialog kind held in `accountState` to the component that draws it. The state has a
 * single slot, so two account dialogs can't be open together, and closing goes through
 * `closeAccountDialog` rather than local state. Kinds that need a profile or details draw nothing
 * while these are missing. Sign-in and sign-out are built here; the other dialogs are imported on
 * demand.
 */
import { useRef, useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { ConfirmationModal } from '../../shell/ui/ConfirmationModal.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { failureText } from '../requests.ts';
import { CloudLoginPanel } from '../sign-in/CloudLoginPanel.tsx';
import { signOut } from '../sign-in/signOut.ts';
import { finishSignIn, signInAgain, takeShopChange } from './accountActions.ts';
import { accountState, closeAccountDialog, currentUser, storeDetails } from './accountState.ts';

/**
 * The import sits inside a function, so nothing is loaded until `atFirstUse` calls it. The `then`
 * picks the named export out of the module.
 */
const AccountSettingsDialog = atFirstUse(() =>
  import('../profile/AccountSettingsDialog.tsx').then((module) => module.AccountSettingsDialog),
);
const FeedbackDialog = atFirstUse(() =>
  import('../feedback/FeedbackDialog.tsx').then((module) => module.FeedbackDialog),
);
const HistoryImportDialog = atFirstUse(() =>
  import('../historyImport/HistoryImportDialog.tsx').then((module) => module.HistoryImportDialog),
);
const InvitationDialog = atFirstUse(() =>
  import('./InvitationDialog.tsx').then((module) => module.InvitationDialog),
);
const KnowledgeLibraryDialog = atFirstUse(() =>
  import('../../composer/references/KnowledgeLibraryDialog.tsx').then(
    (module) => module.KnowledgeLibraryDialog,
  ),
);
const MemoryEditorDialog = atFirstUse(() =>
  import('../memory/MemoryEditorDialog.tsx').then((module) => module.MemoryEditorDialog),
);
const PointsShopDialog = atFirstUse(() =>
  import('../shop/PointsShopDialog.tsx').then((module) => module.PointsShopDialog),
);

/** The one dialog that the account panel has open. */
export function AccountDialogs() {
  const state = useStore(accountState);
  const { dialog, profile } = state;
  switch (dialog?.kind) {
    // Nothing is drawn without details, which is why `openAccountSettings` loads them before it
    // sets this kind.
    case 'settings':
      return (
        state.details && (
          <AccountSettingsDialog
            details={state.details}
            onChanged={storeDetails}
            onReauth={signInAgain}
            onClose={closeAccountDialog}
          />
        )
      );
    case 'feedback':
      return <FeedbackDialog account={currentUser(state)} onClose={closeAccountDialog} />;
    case 'sign-in':
      return <SignInDialog />;
    // Only the profile is tested, not `expired`, so an account whose session has run out can still
    // be signed out.
    case 'sign-out':
      return profile && <SignOutDialog username={profile.username} />;
    case 'invitation':
      return <InvitationDialog username={currentUser(state)} onClose={closeAccountDialog} />;
    case 'history import':
      return (
        profile && <HistoryImportDialog username={profile.username} close={closeAccountDialog} />
      );
    case 'memory':
      return <MemoryEditorDialog onClose={closeAccountDialog} />;
    case 'knowledge':
      return <KnowledgeLibraryDialog onClose={closeAccountDialog} />;
    case 'shop':
      return (
        profile && (
          <PointsShopDialog
            username={profile.username}
            initialView={dialog.view}
            onChanged={takeShopChange}
            onClose={closeAccountDialog}
          />
        )
      );
    // This also covers the usual case of no open dialog, where the switch value is undefined.
    default:
      return null;
  }
}

function SignInDialog() {
  const panel = useRef<HTMLDivElement>(null);
  // The fields belong to `CloudLoginPanel`, so their values are read from the DOM. With a filled
  // user name and an empty password, the password field is picked; when no field is empty, or the
  // panel is not mounted, the result is `true`.
  const firstEmptyField = () =>
    [...(panel.current?.querySelectorAll('input') ?? [])].find(({ value }) => !value) ?? true;
  return (
    <DialogFrame
      title="登录 Orvane"
      description="重新登录后会刷新积分和可用模型。"
      className="sm:max-w-[400px]"
      holdsInput
      initialFocus={firstEmptyField}
      onClose={closeAccountDialog}
    >
      <div ref={panel}>
        <CloudLoginPanel embedded onConfigured={finishSignIn} />
      </div>
    </DialogFrame>
  );
}

function SignOutDialog({ username }: { username: string }) {
  const [isEnding, setEnding] = useState(false);
  // Success leaves `isEnding` set, so the modal stays busy and can't be confirmed afresh while the
  // app goes down. Only a failure clears it, which lets the user try again. Errors end here
  // because the caller discards the promise.
  const confirm = async () => {
    setEnding(true);
    try {
      await signOut(username);
    } catch (error) {
      showErrorToast({ msg: failureText(error, '退出登录失败，请重试。') });
      setEnding(false);
    }
  };
  return (
    <ConfirmationModal
      isOpen
      title="退出登录？"
      message="请先保存正在编辑的工作。退出将重启应用并回到登录页。对话和记忆会留在这台电脑上，下一个登录的账号也能看到。"
      cancelLabel="取消"
      confirmLabel="已保存，退出登录"
      submittingLabel="正在退出…"
      isSubmitting={isEnding}
      onConfirm={() => void confirm()}
      onCancel={closeAccountDialog}
    />
  );
}
