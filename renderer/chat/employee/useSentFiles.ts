import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { sentFilesOf } from '../../team/employeeSessions.ts';

/** The files that `summary` names, while the page still holds them for the employee's session. */
export function useSentFiles(sessionId: string | undefined, summary: string | undefined) {
  const preview = useChatFiles()?.previewFile;
  const files = sessionId && summary ? sentFilesOf(sessionId) : [];
  const names = files.map(({ name }) => name.replace(/[\r\n]/g, ' '));
  if (!preview || summary !== `文件：${names.join('、')}`) return [];
  return files.map((source, index) => ({
    key: String(index),
    source,
    name: source.name,
    onOpen: () => preview(source),
  }));
}
