import { coreErrorText } from '../../../agent/bridge.ts';

/** The system's refusals, by their code in the error's text. */
const fileErrors = [
  [/EEXIST/, '文件已存在，请换一个副本名称。'],
  [/EBUSY|EPERM|EACCES/, '文件被占用或无写入权限，请关闭其他编辑器或另存副本。'],
] as const;

export function saveErrorText(error: unknown): string {
  // First, because such an error quotes the user's text, which may hold anything.
  if (error instanceof SyntaxError) return 'JSON 格式有误，请检查后再保存。';
  const known = fileErrors.find(([code]) => code.test(String(error)));
  return known?.[1] ?? (coreErrorText(error) || '操作失败，请尝试另存副本。');
}
