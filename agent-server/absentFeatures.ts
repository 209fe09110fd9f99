import type { MethodTable } from './contracts.ts';

const NO_LIVE_VOICE = '本机智能体暂不支持实时语音。';

/** What screens ask before they offer something that this agent does not have. */
export const absentFeatures: MethodTable = {
  'session/live-voice/availability': async () => ({
    status: 'unavailable',
    message: NO_LIVE_VOICE,
  }),
  'providers/config/authenticate': async () => {
    throw new Error('这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。');
  },
  'providers/catalog/list': async () => ({ providers: [] }),
};
