import type { ChannelWork } from './channelCall.ts';

const notBuiltYet: ChannelWork = () => {
  throw new Error('此版本尚未提供企业微信连接。');
};

export const weComOperations: Readonly<Record<string, ChannelWork>> = {
  wecomStatus: notBuiltYet,
  wecomConnect: notBuiltYet,
  wecomVerify: notBuiltYet,
  wecomDisconnect: notBuiltYet,
  wecomResource: notBuiltYet,
};
