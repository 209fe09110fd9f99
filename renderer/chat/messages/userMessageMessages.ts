/*
 * Holds the default English texts for editing a message that was already sent, from the edit
 * button to the heading above its images. Each entry pairs an id with its default text, and a view
 * hands the whole entry to the formatter. The two ways to finish an edit, in place or as a fork,
 * each have a label, a title and an aria label, which have to agree with one another.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Two texts need values from the caller: editMessageAriaLabel takes a preview, and
 * editInPlaceDescription a renderer for its b tags. That description also quotes the labels of
 * editInPlace and forkSession, so change them together.
 */
export const userMessageMessages = defineMessages({
  editPlaceholder: { id: 'userMessage.editPlaceholder', defaultMessage: 'Edit your message...' },
  editAriaLabel: { id: 'userMessage.editAriaLabel', defaultMessage: 'Edit message content' },
  emptyError: { id: 'userMessage.emptyError', defaultMessage: 'Message cannot be empty' },
  editInPlaceDescription: {
    id: 'userMessage.editInPlaceDescription',
    defaultMessage:
      '<b>Edit in Place</b> updates this session • <b>Fork Session</b> creates a new session',
  },
  cancel: { id: 'userMessage.cancel', defaultMessage: 'Cancel' },
  cancelAriaLabel: { id: 'userMessage.cancelAriaLabel', defaultMessage: 'Cancel editing' },
  editInPlace: { id: 'userMessage.editInPlace', defaultMessage: 'Edit in Place' },
  editInPlaceAriaLabel: {
    id: 'userMessage.editInPlaceAriaLabel',
    defaultMessage: 'Edit message in place',
  },
  editInPlaceTitle: {
    id: 'userMessage.editInPlaceTitle',
    defaultMessage: 'Update the message in this session',
  },
  forkSession: { id: 'userMessage.forkSession', defaultMessage: 'Fork Session' },
  forkSessionAriaLabel: {
    id: 'userMessage.forkSessionAriaLabel',
    defaultMessage: 'Fork session with edited message',
  },
  forkSessionTitle: {
    id: 'userMessage.forkSessionTitle',
    defaultMessage: 'Create a new session with the edited message',
  },
  editButton: { id: 'userMessage.editButton', defaultMessage: 'Edit' },
  editMessageAriaLabel: {
    id: 'userMessage.editMessageAriaLabel',
    defaultMessage: 'Edit message: {preview}',
  },
  editMessageTitle: { id: 'userMessage.editMessageTitle', defaultMessage: 'Edit message' },
  removeImageFromEdit: {
    id: 'userMessage.removeImageFromEdit',
    defaultMessage: 'Remove image from message',
  },
  editImagesHeading: {
    id: 'userMessage.editImagesHeading',
    defaultMessage: 'Attached images:',
  },
});
