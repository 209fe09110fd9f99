import { appConfig } from '../../agent/bridge.ts';
import { defineMessages, formatText } from '../../shell/i18n.ts';
import { useStore } from '../../lib/store.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { isImageFile, isVideoFile } from '../../shell/files/attachmentFiles.ts';
import { keptFiles } from './droppedFiles.ts';

const messages = defineMessages({
  remoteAttachmentUnsupported: {
    id: 'fileDrop.remoteAttachmentUnsupported',
    defaultMessage: 'Only images can be attached when connected to an external backend',
  },
});

const isMedia = (file: File) => isImageFile(file) || isVideoFile(file);

/** An agent on another computer gets no file by its path. Videos stay here in any case. */
function rejectUnsupportedFiles(files: readonly File[]): readonly File[] {
  if (!appConfig.get('NIMBREL_EXTERNAL_BACKEND')) return files;
  const refused = files.filter((file) => !isMedia(file));
  if (refused.length > 0) {
    const title = formatText(messages.remoteAttachmentUnsupported);
    showErrorToast({ title, msg: refused.map((file) => file.name).join(', ') });
  }
  return files.filter(isMedia);
}

/** Attaches files in a session, or in another place with a name, whether its composer is drawn or not. */
export const attachFiles = (name: string, files: readonly File[]): Promise<void> =>
  keptFiles(name).add(rejectUnsupportedFiles(files));

/** The files attached in a session or another place, and the way to change them. */
export function useFileDrop(name: string) {
  const intake = keptFiles(name);
  return {
    droppedFiles: useStore(intake.files),
    addDroppedFiles: (files: readonly File[]) => attachFiles(name, files),
    removeDroppedFile: (id: string) => intake.remove(id),
  };
}
