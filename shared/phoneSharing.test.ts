import { expect, test } from 'vitest';
import { redactSharedText } from './phoneSharing.ts';

test.each([
  ['pass\u200Bword: x', '[凭据已隐藏]'],
  ['"accessToken": "abc"\n好', '"access[凭据已隐藏]\n好'],
  ['用 bearer abc 登录', '用 [凭据已隐藏] 登录'],
  ['sk-abcdefgh12 和 xoxb-12345678', '[凭据已隐藏] 和 [凭据已隐藏]'],
  ['见 C:\\报告\\a.xlsx 第一页', '见 [路径已隐藏]'],
  ['见 \\\\server\\share\\a.xlsx', '见 [路径已隐藏]'],
  ['~/a\n一/二\n三', '[路径已隐藏]\n一[路径已隐藏]\n三'],
  ['![](data:image/png;base64,AAAA)', '![]([附件已隐藏])'],
  ['前<think a="1">想\n</think>后<tool_call>{}', '前后'],
  ['<thi<think></think>nk>想', ''],
  ['好<|tool_calls>{}', '好'],
  ['-----BEGIN RSA PRIVATE KEY-----\nabc', '[私钥已隐藏]'],
  ['  <b>C:1</b> a\\b\t👩 ', '<b>C:1<[路径已隐藏]'],
])('%j is shared as %j', (text, shared) => {
  expect(redactSharedText(text)).toBe(shared);
  expect(redactSharedText(shared)).toBe(shared);
});

test.each([
  'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.NEVERSHOWN-1',
  '"client_secret": "NEVERSHOWN"',
  'corpsecret=NEVERSHOWN',
  'passwd: NEVERSHOWN',
  'DB_PASS=NEVERSHOWN',
  'Server=db;User Id=sa;Pwd=NEVERSHOWN;',
  'AccountKey=NEVERSHOWN==;EndpointSuffix=core.windows.net',
  'AWS_SECRET_ACCESS_KEY = NEVERSHOWN',
  'AccessKey Secret: NEVERSHOWN',
  'AIzaSyNEVERSHOWN567890abcdefghijklmnopqrst',
  'ya29.NEVERSHOWN_abcdefghij',
  'glpat-NEVERSHOWN1234567890',
  'xapp-1-NEVERSHOWN',
  'LTAI5tNEVERSHOWN',
  '**密码**：NEVERSHOWN',
  '密码如下：NEVERSHOWN',
  '新密码是 NEVERSHOWN1',
  '| 密码 | NEVERSHOWN1 |',
  '邮箱授权码：NEVERSHOWN',
  'root:NEVERSHOWN@tcp(db:3306)',
  'curl -u admin:NEVERSHOWN',
  'export OPENAI_KEY=NEVERSHOWN',
  'MAP_KEY = "NEVERSHOWN5f2b81c09d7e4a63"',
  'MAP_KEY = "4NEVERSHOWN"',
  'MAP_KEY = NEVERSHOWN1-23',
  'FERNET_KEY = b"NEVERSHOWN5f2b81c09d7e4a63"',
  "MAP_KEY = os.getenv('MAP_KEY') or f'NEVERSHOWN5f2b81'",
  'Cookie 里是 JSESSIONID=NEVERSHOWN',
  'AppSecret 为 NEVERSHOWN1',
  '登录密码 是：NEVERSHOWN1',
  'client_secret 是 `NEVERSHOWN1`',
])('the secret in %j stays on the computer', (text) => {
  const shared = redactSharedText(text);
  expect(shared).not.toContain('NEVERSHOWN');
  expect(redactSharedText(shared)).toBe(shared);
});

test.each([
  'ASIA2024, Asia-Pacific: a task-oriented plan for risk-management and disk-encryption',
  'The secret: be kind. The password is required, and tests pass: 12.',
  '重置密码的步骤：先打开设置。密码是用户自己设的，2024 年改过。',
  '记账凭证：0012 号；联系人邮箱:bob1@example.com',
  '今天的 token 是 12000 个。关键字：营销',
  'primary_key=True，KEY=值，if (env.OPENAI_KEY === undefined)。JSESSIONID 是 Java 的会话编号；session=2024 届',
  "const STORAGE_KEY = 'notes-v2'; const PAGE_KEY = Symbol('page'); static final String SORT_KEY = \"date\";",
  "ON F.DATE_KEY = D.DATE_KEY WHERE D.DATE_KEY = 20241229 AND D.DAY >= '2024-12-01'",
  'AppSecret 为必填，是 32 位字符。AppSecret 是什么？在 2024 年的后台里找。',
])('%j is shared as it is', (text) => expect(redactSharedText(text)).toBe(text));

test.each([
  'data:',
  '<think ',
  'data:;base64',
  'token ',
  '-----BEGIN ',
  'eyJ',
  ' eyJaaaaaaaa.',
  '密码是 ',
  '-secret',
  ' -u a:',
  'A_KEY = 12a ',
])('a text of one megabyte full of %j is read at once', (beginning) => {
  // The time of the processor, which other programs may keep busy.
  const start = process.cpuUsage();
  redactSharedText(beginning.repeat(1_000_000 / beginning.length));
  expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
});
