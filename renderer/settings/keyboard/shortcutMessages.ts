/*
 * Holds the texts of the keyboard shortcuts settings, each as a message id with an English
 * default. Labels and descriptions are keyed by shortcut, titles and descriptions of the cards by
 * category, and the remaining messages stand alone. Components pick an entry by its key and pass
 * it to formatMessage, which also fills in the names in braces.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * The keys have to match those of KeyboardShortcuts, because the row and the recorder look a label
 * up by ShortcutId. A new shortcut therefore needs an entry here and one in shortcutDescriptions.
 * The recorder also uses the label to name the shortcut that would lose its combination: pressing
 * Ctrl+G for another action gives a warning that names Find Next.
 */
export const shortcutLabels = defineMessages({
  focusWindow: { id: 'keyboardShortcuts.focusWindowLabel', defaultMessage: 'Focus Nimbrel Window' },
  quickLauncher: { id: 'keyboardShortcuts.quickLauncherLabel', defaultMessage: 'Quick Launcher' },
  newChat: { id: 'keyboardShortcuts.newChatLabel', defaultMessage: 'New Chat' },
  newChatWindow: { id: 'keyboardShortcuts.newChatWindowLabel', defaultMessage: 'New Chat Window' },
  openDirectory: { id: 'keyboardShortcuts.openDirectoryLabel', defaultMessage: 'Open Directory' },
  settings: { id: 'keyboardShortcuts.settingsLabel', defaultMessage: 'Settings' },
  toggleNavigation: {
    id: 'keyboardShortcuts.toggleNavigationLabel',
    defaultMessage: 'Toggle Navigation',
  },
  find: { id: 'keyboardShortcuts.findLabel', defaultMessage: 'Find' },
  findNext: { id: 'keyboardShortcuts.findNextLabel', defaultMessage: 'Find Next' },
  findPrevious: { id: 'keyboardShortcuts.findPreviousLabel', defaultMessage: 'Find Previous' },
  alwaysOnTop: { id: 'keyboardShortcuts.alwaysOnTopLabel', defaultMessage: 'Always on Top' },
});

/**
 * Shown by the row and by its recorder alike, so the text stays the same when one takes the place
 * of the other. The message ids end in Description where those of the labels end in Label, which
 * keeps the two apart although their keys are equal.
 */
export const shortcutDescriptions = defineMessages({
  focusWindow: {
    id: 'keyboardShortcuts.focusWindowDescription',
    defaultMessage: 'Bring Nimbrel window to front from anywhere',
  },
  quickLauncher: {
    id: 'keyboardShortcuts.quickLauncherDescription',
    defaultMessage: 'Open the quick launcher overlay',
  },
  newChat: {
    id: 'keyboardShortcuts.newChatDescription',
    defaultMessage: 'Create a new chat in the current window',
  },
  newChatWindow: {
    id: 'keyboardShortcuts.newChatWindowDescription',
    defaultMessage: 'Open a new Nimbrel window',
  },
  openDirectory: {
    id: 'keyboardShortcuts.openDirectoryDescription',
    defaultMessage: 'Open directory selection dialog',
  },
  settings: { id: 'keyboardShortcuts.settingsDescription', defaultMessage: 'Open settings panel' },
  toggleNavigation: {
    id: 'keyboardShortcuts.toggleNavigationDescription',
    defaultMessage: 'Show or hide the navigation menu',
  },
  find: { id: 'keyboardShortcuts.findDescription', defaultMessage: 'Open search in conversation' },
  findNext: {
    id: 'keyboardShortcuts.findNextDescription',
    defaultMessage: 'Jump to next search result',
  },
  findPrevious: {
    id: 'keyboardShortcuts.findPreviousDescription',
    defaultMessage: 'Jump to previous search result',
  },
  alwaysOnTop: {
    id: 'keyboardShortcuts.alwaysOnTopDescription',
    defaultMessage: 'Toggle window always on top',
  },
});

/**
 * Keyed by the category names in shortcutCategories. A category added there needs a title here and
 * an entry in categoryDescriptions, since the section looks up both for every card it draws.
 */
export const categoryTitles = defineMessages({
  global: { id: 'keyboardShortcuts.categoryGlobal', defaultMessage: 'Global Shortcuts' },
  application: {
    id: 'keyboardShortcuts.categoryApplication',
    defaultMessage: 'Application Shortcuts',
  },
  search: { id: 'keyboardShortcuts.categorySearch', defaultMessage: 'Search Shortcuts' },
  window: { id: 'keyboardShortcuts.categoryWindow', defaultMessage: 'Window Shortcuts' },
});

/**
 * Each message id is that of the title with Description added, so categoryGlobal becomes
 * categoryGlobalDescription. The texts tell the user when the shortcuts of a card work, so moving
 * a shortcut to another category also changes what the screen says about it.
 */
export const categoryDescriptions = defineMessages({
  global: {
    id: 'keyboardShortcuts.categoryGlobalDescription',
    defaultMessage: 'These shortcuts work system-wide, even when Nimbrel is not focused',
  },
  application: {
    id: 'keyboardShortcuts.categoryApplicationDescription',
    defaultMessage: 'These shortcuts work when Nimbrel is the active application',
  },
  search: {
    id: 'keyboardShortcuts.categorySearchDescription',
    defaultMessage: 'These shortcuts work when searching in a conversation',
  },
  window: {
    id: 'keyboardShortcuts.categoryWindowDescription',
    defaultMessage: 'These shortcuts control window behavior',
  },
});

/**
 * Translations have to keep the names in braces as they are, because values are filled in by name:
 * shortcut, conflictLabel and targetLabel. A conflict has two detail texts, one for switching a
 * shortcut on and one for saving a recorded one. The restart text says that Focus Window and Quick
 * Launcher work at once, in line with needsRestart, which answers false for both; if that list
 * changes, this text has to be checked as well. The card for resetting uses one message as its
 * heading and another on its button.
 */
export const keyboardMessages = defineMessages({
  restartRequired: { id: 'keyboardShortcuts.restartRequired', defaultMessage: 'Restart Required' },
  restartDescription: {
    id: 'keyboardShortcuts.restartDescription',
    defaultMessage:
      'Changes to application shortcuts (like New Chat, Settings, etc.) require restarting Nimbrel to take effect. Global shortcuts (Focus Window, Quick Launcher) work immediately.',
  },
  loading: { id: 'keyboardShortcuts.loading', defaultMessage: 'Loading...' },
  dismiss: { id: 'keyboardShortcuts.dismiss', defaultMessage: 'Dismiss' },
  disabled: { id: 'keyboardShortcuts.disabled', defaultMessage: 'Disabled' },
  change: { id: 'keyboardShortcuts.change', defaultMessage: 'Change' },
  resetToDefaultsHeading: {
    id: 'keyboardShortcuts.resetToDefaultsHeading',
    defaultMessage: 'Reset to Defaults',
  },
  resetToDefaultsDescription: {
    id: 'keyboardShortcuts.resetToDefaultsDescription',
    defaultMessage: 'Restore all keyboard shortcuts to their original configuration',
  },
  resetAllShortcuts: {
    id: 'keyboardShortcuts.resetAllShortcuts',
    defaultMessage: 'Reset All Shortcuts',
  },
  shortcutConflictTitle: {
    id: 'keyboardShortcuts.shortcutConflictTitle',
    defaultMessage: 'Shortcut Conflict',
  },
  shortcutConflictToggleMessage: {
    id: 'keyboardShortcuts.shortcutConflictToggleMessage',
    defaultMessage: 'The shortcut {shortcut} is already assigned to "{conflictLabel}".',
  },
  shortcutConflictToggleDetail: {
    id: 'keyboardShortcuts.shortcutConflictToggleDetail',
    defaultMessage:
      'Enabling this will remove the shortcut from "{conflictLabel}" and assign it to "{targetLabel}". Do you want to continue?',
  },
  shortcutConflictSaveDetail: {
    id: 'keyboardShortcuts.shortcutConflictSaveDetail',
    defaultMessage:
      'Saving this will remove the shortcut from "{conflictLabel}" and assign it to "{targetLabel}". Do you want to continue?',
  },
  reassignShortcut: {
    id: 'keyboardShortcuts.reassignShortcut',
    defaultMessage: 'Reassign Shortcut',
  },
  cancel: { id: 'keyboardShortcuts.cancel', defaultMessage: 'Cancel' },
  resetShortcutsTitle: {
    id: 'keyboardShortcuts.resetShortcutsTitle',
    defaultMessage: 'Reset Keyboard Shortcuts',
  },
  resetShortcutsMessage: {
    id: 'keyboardShortcuts.resetShortcutsMessage',
    defaultMessage: 'Reset all keyboard shortcuts to their default values?',
  },
  resetShortcutsDetail: {
    id: 'keyboardShortcuts.resetShortcutsDetail',
    defaultMessage: 'This will restore all shortcuts to their original configuration.',
  },
});
