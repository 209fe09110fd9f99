import { appConfig } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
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

/** The files attached in a session, or in another place with a name, and the way to add more. */
export function useFileDrop(name: string) {
  const { formatMessage } = useIntl();
  const intake = keptFiles(name);
  const droppedFiles = useStore(intake.files);

  /** An agent on another computer gets no file by its path. Videos stay here in any case. */
  function rejectUnsupportedFiles(files: readonly File[]): readonly File[] {
    if (!appConfig.get('NIMBREL_EXTERNAL_BACKEND')) return files;
    const refused = files.filter((file) => !isMedia(file));
    if (refused.length > 0) {
      const title = formatMessage(messages.remoteAttachmentUnsupported);
      showErrorToast({ title, msg: refused.map((file) => file.name).join(', ') });
    }
    return files.filter(isMedia);
  }

  return {
    droppedFiles,
    addDroppedFiles: (files: readonly File[]) => intake.add(rejectUnsupportedFiles(files)),
    removeDroppedFile: (id: string) => intake.remove(id),
  };
}
