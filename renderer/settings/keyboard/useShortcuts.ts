/*
 * Supplies the stored keyboard shortcuts together with the ways to change them: recording an
 * accelerator, switching a shortcut on or off, and resetting the set. Recording and switching both
 * run through assign, which reads the stored set afresh, asks before it takes an accelerator from
 * another shortcut, and saves the whole set at once. A saved change that needs a restart raises
 * isRestartDue, which stays up until dismissRestart is called.
 */
import { useState } from 'react';
import { defaultKeyboardShortcuts } from '../../../shared/settings.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { showMainMessageBox } from '../../shell/dialogs/messageBox.ts';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { useAppSetting } from '../useAppSetting.ts';
import { keyboardMessages as messages, shortcutLabels } from './shortcutMessages.ts';
import { findConflict, formatAccelerator, needsRestart, type ShortcutId } from './shortcuts.ts';

interface Question {
  title: MessageDescriptor;
  message: MessageDescriptor;
  detail: MessageDescriptor;
  confirm: MessageDescriptor;
}

/**
 * Has no detail of its own, since that text differs between recording and toggling; assign adds it
 * to complete the Question.
 */
const conflictQuestion = {
  title: messages.shortcutConflictTitle,
  message: messages.shortcutConflictToggleMessage,
  confirm: messages.reassignShortcut,
};

const resetQuestion: Question = {
  title: messages.resetShortcutsTitle,
  message: messages.resetShortcutsMessage,
  detail: messages.resetShortcutsDetail,
  confirm: messages.resetToDefaultsHeading,
};

/** The stored shortcuts, undefined until they are read, and their changes with what those ask. */
export function useShortcuts() {
  const { formatMessage } = useIntl();
  const [shortcuts, save] = useAppSetting('keyboardShortcuts');
  const [isRestartDue, setRestartDue] = useState(false);

  const ask = async (
    type: 'warning' | 'question',
    question: Question,
    values?: Record<string, string>,
  ) => {
    // Cancel is button 1 and also both the default and the cancel answer, so ask gives true just
    // for the confirm button at index 0.
    const { response } = await showMainMessageBox({
      type,
      title: formatMessage(question.title),
      message: formatMessage(question.message, values),
      detail: formatMessage(question.detail, values),
      buttons: [formatMessage(question.confirm), formatMessage(messages.cancel)],
      defaultId: 1,
      cancelId: 1,
    });
    return response === 0;
  };

  /** Answers whether the shortcut has the accelerator now. */
  const assign = async (id: ShortcutId, accelerator: string | null, detail: MessageDescriptor) => {
    // Another window may have changed others meanwhile.
    const stored = await desktopBridge.getSetting('keyboardShortcuts');
    const wanted = { ...stored, [id]: accelerator };
    const other = findConflict(stored, id, accelerator);
    if (accelerator && other) {
      const names = {
        shortcut: formatAccelerator(accelerator, desktopBridge.platform),
        conflictLabel: formatMessage(shortcutLabels[other]),
        targetLabel: formatMessage(shortcutLabels[id]),
      };
      if (!(await ask('warning', { ...conflictQuestion, detail }, names))) return false;
      // The loser is cleared in the same save that sets the new owner, so no stored state has both
      // shortcuts on one accelerator.
      wanted[other] = null;
    }
    const isSaved = await save(wanted);
    // Runs after the save, so a failed or declined change doesn't announce a restart.
    if (isSaved && needsRestart(id)) setRestartDue(true);
    return isSaved;
  };

  return {
    shortcuts,
    isRestartDue,
    dismissRestart: () => setRestartDue(false),
    record: (id: ShortcutId, accelerator: string) =>
      assign(id, accelerator, messages.shortcutConflictSaveDetail),
    // Switching off stores null and switching on stores the default, so a custom accelerator does
    // not come back after off and on.
    toggle: (id: ShortcutId, isOn: boolean) =>
      assign(id, isOn ? defaultKeyboardShortcuts[id] : null, messages.shortcutConflictToggleDetail),
    reset: async () => {
      if (!(await ask('question', resetQuestion))) return;
      // Replaces the whole set, so the restart notice is raised without asking needsRestart for
      // single shortcuts.
      if (await save({ ...defaultKeyboardShortcuts })) setRestartDue(true);
    },
  };
}
