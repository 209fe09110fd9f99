import { isWithin, parsePlainHttps } from '../../../../shared/cloudDocs.ts';
import type { CliConnectorId } from './cliConnector.ts';

const documentDomains: Record<CliConnectorId, string> = {
  feishu: 'feishu.cn',
  kdocs: 'kdocs.cn',
};

const LONGEST_DOCUMENT = 1_500;

export function checkText(name: string, value: unknown, limit: number): string {
  const isValid =
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= limit &&
    !value.includes('\0');
  if (!isValid) throw new Error(`参数 ${name} 无效。`);
  return value.trim();
}

/** The identifier of a document, or its address on the platform's own domain. */
export function checkDocument(connector: CliConnectorId, value: unknown): string {
  const text = checkText('document', value, LONGEST_DOCUMENT);
  if (/^[\w-]{1,256}$/.test(text)) return text;
  const url = parsePlainHttps(text);
  if (url && isWithin(url.hostname, [documentDomains[connector]])) return url.href;
  throw new Error('请提供该平台的官方文档链接或文件编号。');
}

export const isAddress = (document: string) => document.includes(':');

export const kdocsDocument = (document: string) =>
  isAddress(document) ? { url: document } : { file_id: document };

/** The Lark program would read a file, or its standard input, in place of such a value. */
export function assertPlainValue(value: string): void {
  const isReference = value.trimStart().startsWith('@') || value.trim() === '-';
  if (value === '' || value.includes('\0') || isReference) {
    throw new Error('请直接传入参数内容，不支持 @文件 或标准输入引用。');
  }
}
