/** A file as the service answers it. */
export interface CloudFile {
  readonly name: string;
  /** In bytes. */
  readonly size: number;
  readonly base64: string;
}

export function bytesOf({ base64, size }: CloudFile): Buffer {
  const bytes = Buffer.from(base64, 'base64');
  if (bytes.length !== size) throw new Error('云文件校验失败，请刷新后重试。');
  return bytes;
}
