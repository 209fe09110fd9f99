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

test('lines of a western file are no Chinese, and a single Chinese character is one', () => {
  const read = (bytes: Buffer) => {
    const decoder = new OutputDecoder();
    return decoder.write(bytes) + decoder.end();
  };
  const western =
    '\x1b[1mM\xfcller\x92s\x1b[m;caf\xe9\n25 \xb0C\n5 \xb5m\nTea;\xa35\nf\xfcr Gr\xf6\xdfe';
  expect(read(Buffer.from(western, 'latin1'))).toBe(
    '\x1b[1mMüller’s\x1b[m;café\n25 °C\n5 µm\nTea;£5\nfür Größe',
  );
  const chinese = '类\nK歌\n25℃\n喆\n時間\n複製\nLily婷\nx轴y';
  expect(read(gbk(chinese))).toBe(chinese);
});
