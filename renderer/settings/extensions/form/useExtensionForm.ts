/*
 * Keeps the state of the extension dialog and carries a submitted form through to storage. On
 * submit, pending rows are folded in, header credentials are moved out into secrets, and a new or
 * changed connection is tried. Only then are the secrets stored and the form handed to onSubmit. A
 * failure at any of these steps ends up in failure and frees the form again.
 */
import { useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { checkExtension } from '../../../agent/extensions/extensions.ts';
import { upsertConfig } from '../../../shell/config/config.ts';
import { getDefaultWorkingDir } from '../../../shell/config/workingDir.ts';
import { enteredSecrets, type ExtensionFormData, formToExtensionConfig } from './extensionForm.ts';
import {
  emptyRow,
  findFieldFaults,
  hasOtherConnection,
  hasUnsavedChanges,
  isFormValid,
  type PendingRows,
  withPendingRows,
} from './formChecks.ts';
import { extractHeaderSecrets, maskHeaderSecrets } from './headerSecrets.ts';

export interface ExtensionFormOptions {
  initialData: ExtensionFormData;
  modalType: 'add' | 'edit';
  /** The secrets are stored by then. When it fails, the form stays and tells why. */
  onSubmit: (form: ExtensionFormData) => Promise<void>;
  onClose: () => void;
}

/** What is typed into the extension dialog, and its way to the agent. */
export function useExtensionForm({
  initialData,
  modalType,
  onSubmit,
  onClose,
}: ExtensionFormOptions) {
  // Masked once, so that the masking itself never looks like a change; a later initialData is
  // ignored.
  const [initial] = useState(() => maskHeaderSecrets(initialData));
  const [form, setForm] = useState(initial);
  const [pending, setPending] = useState<PendingRows>({ envVars: emptyRow, headers: emptyRow });
  const [submitAttempted, setSubmitAttempted] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  const isOpen = useRef(true);
  useEffect(() => {
    // Strict Mode runs the cleanup and then the effect again, so true must be set here anew.
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);

  /** Nothing is stored for an extension that does not come up, not even its secrets. */
  async function save(typed: ExtensionFormData): Promise<void> {
    const finished = extractHeaderSecrets(typed);
    const secrets = enteredSecrets(finished);
    // Compares the typed form, since initial is masked as well; finished holds references in place
    // of the masks.
    if (modalType === 'add' || hasOtherConnection(typed, initial)) {
      await checkExtension(formToExtensionConfig(finished), secrets, getDefaultWorkingDir());
    }
    // If the dialog was closed during the check, nothing is stored.
    if (!isOpen.current) return;
    await Promise.all(
      Object.entries(secrets).map(([key, value]) => upsertConfig(key, value, true)),
    );
    await onSubmit(finished);
    if (isOpen.current) onClose();
  }

  function submit(): void {
    setSubmitAttempted(true);
    if (isBusy || !isFormValid(form)) return;
    setBusy(true);
    setFailure('');
    // Busy is not reset on success, as the dialog then closes.
    save(withPendingRows(form, pending)).catch((error: unknown) => {
      setFailure(getErrorMessage(error));
      setBusy(false);
    });
  }

  return {
    form,
    pending,
    isBusy,
    failure,
    submit,
    isValid: isFormValid(form),
    isChanged: hasUnsavedChanges(form, initial, pending),
    faults: submitAttempted ? findFieldFaults(form) : undefined,
    // Builds on the form of this render, so changes made in one event belong in one call.
    change: (changed: Partial<ExtensionFormData>) => setForm({ ...form, ...changed }),
    changePending: (changed: Partial<PendingRows>) => setPending({ ...pending, ...changed }),
  };
}
