import { expect, test } from 'vitest';
import { OutputDecoder } from './outputDecoder.ts';
import { encodeText, decodeText } from './textEncoding.ts';

const gbkEncoding = decodeText(Buffer.of(0xd6, 0xd0))!.encoding;
const gbk = (text: string) => encodeText(text, gbkEncoding)!;
const utf8 = (text: string) => Buffer.from(text);

const lines = '驱动器 D 中的卷没有标签。\r\n找不到文件 a.txt\r\n';

test.each([
  ['UTF-8', utf8(lines), lines],
  ['GBK', gbk(lines), lines],
  ['GBK without an end of line', gbk('正在 Ping 本机'), '正在 Ping 本机'],
  [
    'both in turn',
    Buffer.concat([gbk('卷的目录\n'), utf8('完成 ✓\n'), gbk('文件\n')]),
    '卷的目录\n完成 ✓\n文件\n',
  ],
  [
    'UTF-8 that was cut in two',
    Buffer.concat([utf8('中文').subarray(0, 5), utf8('\n')]),
    '中\uFFFD\n',
  ],
])('%s is read however it is split', (_name, bytes, text) => {
  const read = (sizes: number[]) => {
    const decoder = new OutputDecoder();
    let from = 0;
    const parts = sizes.map((size) => decoder.write(bytes.subarray(from, (from += size))));
    return parts.join('') + decoder.write(bytes.subarray(from)) + decoder.end();
  };
  const splits = [...bytes.keys()].map((size) => read([size]));
  expect(new Set(splits)).toEqual(new Set([text]));
  expect(read([...bytes].map(() => 1))).toBe(text);
});

test('a line of a western file is no Chinese', () => {
  const bytes = Buffer.from('M\xfcller\x92s;25 \xb0C\n', 'latin1');
  expect(new OutputDecoder().write(Buffer.concat([bytes, gbk('文件\n')]))).toBe(
    'Müller’s;25 °C\n文件\n',
  );
});
