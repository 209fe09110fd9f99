import type { MethodTable } from './contracts.ts';

/** The hub signs in only users of programs that it knows. */
const NO_HUB_SIGN_IN =
  'Orvane 还没有在 Hugging Face 登记，暂时不能从这里登录。可以在启动 Orvane 前把访问令牌写入环境变量 HF_TOKEN。';

/** What screens ask before they offer something that this agent does not have. */
export const absentFeatures: MethodTable = {
  'providers/config/authenticate': async ({ providerId }) => {
    if (providerId === 'huggingface') throw new Error(NO_HUB_SIGN_IN);
    throw new Error('这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。');
  },
  'providers/catalog/list': async () => ({ providers: [] }),
};
