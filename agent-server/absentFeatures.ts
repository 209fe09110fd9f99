import type { MethodTable } from './contracts.ts';

/** What screens ask before they offer something that this agent does not have. */
export const absentFeatures: MethodTable = {
  'providers/config/authenticate': async () => {
    throw new Error('这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。');
  },
  'providers/catalog/list': async () => ({ providers: [] }),
};
