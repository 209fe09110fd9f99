/*
 * Checks the translation from both ends: sample texts must stay as they are in Chinese and turn
 * into the expected English, and each key of the table must still occur in the program's sources.
 * The chosen language is shared module state, so it is reset after each test.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { english } from './english.ts';
import { speakLanguage, translate, translateAll } from './translate.ts';

afterEach(() => speakLanguage('zh-CN'));

// In the 429 case the error template has the longer own text and matches first; its second value,
// "slow\ndown 约 3 分钟后可以再试。", is then translated by itself. The last case stays because patterns
// must match the whole text.
test.each([
  ['模型拒绝了这个请求。', 'The model refused this request.'],
  ['模型没有给出回答。', 'The model gave no answer.'],
  [
    '无法连接模型服务 a.example：对方的证书不可信。',
    'Cannot connect to a.example: its certificate is not trusted.',
  ],
  [
    '模型服务返回错误（429）：slow\ndown 约 3 分钟后可以再试。',
    'The provider returned an error (429): slow\ndown Try again in about 3 minutes.',
  ],
  [
    'Subagent 7 completed 一半\n\n模型达到了输出上限，结果不完整。',
    'Subagent 7 completed 一半\n\nThe model reached its output limit; the result is incomplete.',
  ],
  ['模型服务要求稍后再问，12 秒后自动继续…', 'The provider asks to wait; going on in 12 s…'],
  ['用户写的：模型拒绝了这个请求。', '用户写的：模型拒绝了这个请求。'],
])('%s', (text, words) => {
  expect(translate(text)).toBe(text);
  speakLanguage('de-AT');
  // Must leave English in force, or the next expectation fails.
  speakLanguage(undefined);
  expect(translateAll({ list: [text, 1, null] })).toEqual({ list: [words, 1, null] });
});

test('everything that has an English is still said somewhere', () => {
  // The table contains its own keys, so reading `texts/` would let every key pass.
  const sources = globSync('**/*.ts', { cwd: join(import.meta.dirname, '..') })
    .filter((file) => !/\.test\.ts$|^texts\//.test(file.replaceAll('\\', '/')))
    .map((file) => readFileSync(join(import.meta.dirname, '..', file), 'utf8'))
    .join('\n');
  // Some end with a reason or without one.
  const partsOf = (template: string) => template.split(/\{\d\}|(?<=。)|[：。]$/);
  // Values are filled in at run time, so only the fixed pieces between them can be searched for.
  const gone = Object.keys(english).filter(
    (template) => !partsOf(template).every((part) => sources.includes(part.replace(/：$/, ''))),
  );
  expect(gone).toEqual([]);
});
