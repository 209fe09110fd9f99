import type { ChannelWork } from './channelCall.ts';

const notBuiltYet: ChannelWork = () => {
  throw new Error('此版本尚未提供公众号接口操作。');
};

export const weChatAppOperations: Readonly<Record<string, ChannelWork>> = {
  wechatAppRead: notBuiltYet,
  wechatAppWrite: notBuiltYet,
};
