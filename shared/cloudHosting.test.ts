/*
 * Runs sample requests through the rules for local-only work and expects the label of the rule
 * that decides, or none.
 */
import { expect, test } from 'vitest';
import { checkCloudHostingRequest, classifyLocalOnlyRequest } from './cloudHosting.ts';

test.each([
  ['参考 https://example.org/a 写一篇介绍', ''],
  ['不需要打开浏览器，直接写提纲', ''],
  ['请不要读取 Ｄ：\\资料', '本机文件'],
  ['汇总 \\\\server\\share 的表', '本机文件'],
  ['先写提纲；整理 d 盘的合同', '本机文件'],
  ['打开我的微信。', '本机客户端'],
  ['写好后发送给销售同事', '发送或发布操作'],
  ['导出上周企微的聊天', '企微存档'],
  ['用 chrome 查价格', '本机浏览器或应用'],
  ['检查微信未读', '个人微信或客户端'],
  ['发布到我们的小红书', '渠道操作'],
])('%s needs "%s"', (text, label) => {
  expect(classifyLocalOnlyRequest(text)).toBe(label);
});

test('the duties of the roles are looked at as well', () => {
  // Only the clerk's duty fits a rule, and its archive label selects the message of its own.
  const task = { title: '周报', assignments: { writer: '写稿', clerk: '同步企业微信会话' } };
  expect(checkCloudHostingRequest(task)).toMatch(/^请先在任务中心配置企业微信会话存档/);
});
