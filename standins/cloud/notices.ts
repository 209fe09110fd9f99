/*
 * Answers a GET for the notice list, without asking for a credential, with fixed entries that each
 * carry an added `auto` flag.
 */
import type { Route, Service } from './contract.ts';

const notices = [
  {
    id: '5f0c1d7e9a3b4c68b2e4f6a8c0d1e301',
    title: '演示活动：绑定微信，领 100 积分',
    body: '在账号设置中绑定微信即可领取注册礼，新老用户均可参与。',
    action: 'welcome',
  },
  {
    id: '5f0c1d7e9a3b4c68b2e4f6a8c0d1e302',
    title: '演示活动：每日签到得积分',
    body: '每天可在账号菜单中签到一次。\n邀请好友注册，双方都有奖励。',
    action: 'rewards',
  },
  {
    id: '5f0c1d7e9a3b4c68b2e4f6a8c0d1e303',
    title: '你正在使用演示服务',
    body: '这里的积分、订单和二维码都是示例，只保存在这台电脑上，不会产生任何费用。',
    action: 'none',
  },
];

export function noticeRoutes({ automaticNotice }: Service): Route[] {
  // Worked out once, when the routes are made. With automaticNotice true only the 'welcome' entry
  // gets a true `auto`.
  const json = notices.map((notice) => ({
    ...notice,
    auto: automaticNotice && notice.action === 'welcome',
  }));
  return [
    {
      method: 'GET',
      path: /^\/orvane\/notices\.json$/,
      credential: 'none',
      answer: () => ({ json }),
    },
  ];
}
