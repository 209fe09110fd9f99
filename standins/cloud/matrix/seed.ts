/** What a space shows when it is first opened. All of it is invented, and says so. */
import { randomBytes } from 'node:crypto';
import type { Data, Service } from '../contract.ts';
import type { Team } from '../enterprise/teams.ts';
import { type Account, DEMO_ID } from '../state.ts';
import {
  type MatrixAccount,
  type MatrixAsset,
  type MatrixProduct,
  type MatrixRequest,
  type MatrixSpace,
  type MatrixTask,
  utcText,
} from './records.ts';
import { PUBLISHED, STOPPED } from './tasks.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const FOLDER_ID = '5001';

/**
 * A function, so that each space gets arrays and a code of its own. nextId starts above the seeded
 * task and request ids (80001 to 80008, 40001 to 40005), which keeps later numbers from clashing
 * with them.
 */
const emptySpace = (configured: boolean): MatrixSpace => ({
  configured,
  code: `DEMO-${randomBytes(3).toString('hex').toUpperCase()}`,
  accounts: [],
  labels: [],
  products: [],
  assets: [],
  figures: {},
  tasks: [],
  requests: [],
  orders: [],
  nextId: 90_001,
});

/** Only the first account has a plan; its enterprise is set up, but has none yet. */
export function seedSpace({ now }: Service, account: Account, team: Team | null): MatrixSpace {
  // Without a team this is undefined, and the last line decides by the account instead.
  const isDemoTeam = team?.members.some(
    ({ accountId, role }) => accountId === DEMO_ID && role === 'owner',
  );
  if (team) {
    const accounts = accountsAt(now()).slice(0, 1);
    // Configured but without orders, so the demo enterprise can buy a plan yet has none in force.
    // Its one account is the first creator, 710001.
    return isDemoTeam ? { ...emptySpace(true), accounts } : emptySpace(false);
  }
  return account.id === DEMO_ID ? filledSpace(now()) : emptySpace(false);
}

const labels = [
  { labelId: '301', labelName: '示例 · 新品' },
  { labelId: '302', labelName: '示例 · 日常' },
  { labelId: '303', labelName: '示例 · 直播切片' },
];

function accountsAt(now: number): MatrixAccount[] {
  // These defaults are spread first in each entry, so a later field wins: quotaStatus 0 on 710003
  // overrides the 1 here, and faultOf then refuses that account.
  const creator = { authType: 1, permissions: '发布视频、发布图文、带货', quotaStatus: 1 } as const;
  const traffic = { authType: 2, permissions: '发布视频', quotaStatus: 1 } as const;
  // Counted from the moment the space is first opened; the text is stored and does not move with
  // the clock afterwards.
  const endsIn = (days: number) => ({ expiresAt: utcText(now + days * DAY_MS) });
  return [
    {
      ...creator,
      ...endsIn(160),
      authId: '710001',
      username: 'demo.desk.living',
      selectionRegion: 'US',
      remark: '示例 · 主账号',
      labelId: '301',
    },
    {
      ...creator,
      ...endsIn(3),
      authId: '710002',
      username: 'demo.home.office',
      selectionRegion: 'GB',
      remark: '示例 · 授权即将到期',
      labelId: '302',
    },
    {
      ...creator,
      ...endsIn(90),
      authId: '710003',
      username: 'demo.lamp.notes',
      selectionRegion: 'US',
      remark: '示例 · 等待配额',
      quotaStatus: 0,
    },
    {
      ...traffic,
      ...endsIn(200),
      authId: '720001',
      username: 'demo.clips.one',
      selectionRegion: 'US',
      labelId: '303',
    },
    {
      ...traffic,
      ...endsIn(75),
      authId: '720002',
      username: 'demo.clips.two',
      selectionRegion: 'SG',
      remark: '示例 · 备用',
    },
  ];
}

/** Title, price, pieces sold. Some values the channel never tells. */
const goods: [string, string | undefined, number?][] = [
  ['升降桌 D3 胡桃色', '329.00', 214],
  ['升降桌 D3 白色', '319.00', 187],
  ['升降桌 D2 紧凑款', '229.00', 96],
  ['护眼台灯 L2', '59.90', 1_280],
  ['护眼台灯 L2 替换灯罩', '9.90', 75],
  ['显示器支架 A1', '45.00', 402],
  ['显示器支架 A1 双屏', '79.00', 133],
  ['理线槽套装', '18.50', 860],
  ['桌面收纳盒', '22.00'],
  ['羊毛毡桌垫', '26.00', 311],
  ['脚踏板 F1', undefined, 18],
  ['桌下抽屉', '34.00', 57],
];

/**
 * The first eight products belong to both listed creators, the last four to 710001 alone. The
 * amount is price times pieces, rounded: 329.00 times 214 gives 70406. Where the price or the
 * count is missing, it stays undefined.
 */
const products = goods.map(([title, price, sold], index): MatrixProduct => ({
  authIds: index < 8 ? ['710001', '710002'] : ['710001'],
  productId: String(17_290_001 + index),
  productTitle: `示例 · ${title}`,
  productRegion: 'US',
  productPrice: price,
  currency: 'USD',
  saleNum: sold,
  saleAmount: price && sold ? Math.round(Number(price) * sold) : undefined,
}));

function assetsAt(now: number): MatrixAsset[] {
  // Ids fall while age grows, so the list starts with the newest: 27 assets from 61000 run from
  // 61027, 7 hours old, to 61001, 189 hours old. The last three, 61003 to 61001, go into the
  // folder.
  const many = (count: number, firstId: number, assetType: 1 | 2): MatrixAsset[] =>
    Array.from({ length: count }, (_, index) => ({
      id: String(firstId + count - index),
      isFolder: false,
      assetType,
      folderId: index >= count - 3 ? FOLDER_ID : '0',
      createTime: utcText(now - (index + 1) * 7 * HOUR_MS),
    }));
  const folder = { isFolder: true, folderId: '0', createTime: utcText(now - 20 * DAY_MS) };
  return [
    { ...folder, id: FOLDER_ID, assetType: 1, folderName: '示例 · 七月新品' },
    { ...folder, id: '5002', assetType: 2, folderName: '示例 · 场景图' },
    ...many(27, 61_000, 1),
    ...many(8, 62_000, 2).map((asset) => {
      // The helper files its last three under the video folder, so images 62003 to 62001 are moved
      // to the image folder here.
      return asset.folderId === '0' ? asset : { ...asset, folderId: '5002' };
    }),
  ];
}

function tasksAt(now: number): MatrixTask[] {
  const later = { scheduledReleaseTime: utcText(now + 2 * DAY_MS) };
  // Rows with a fixedStatus keep it whatever the clock says, which shows several stages side by
  // side. The others go by statusOf: the one scheduled two days ahead waits at 300, and the image
  // post, 30 hours old, is already at 500.
  const rows: (Partial<MatrixTask> & { hours: number })[] = [
    { title: '示例 · 桌面改造第一集', hours: 1, fixedStatus: 100, ...later },
    { title: '示例 · 台灯怎么选', hours: 2, fixedStatus: 200, ...later },
    { title: '示例 · 三步理好线', hours: 3, fixedStatus: 250, ...later },
    { title: '示例 · 周五晚间上新', hours: 5, ...later },
    { title: '示例 · 开箱升降桌 D3', hours: 6, fixedStatus: 350 },
    { title: '示例 · 一张桌子的早晨', hours: 50, fixedStatus: PUBLISHED },
    {
      title: '示例 · 背景音乐无授权',
      hours: 74,
      fixedStatus: STOPPED,
      errorMessage: '配乐在该地区不可用，请更换后重新提交。',
    },
    { title: '示例 · 收纳五件套', hours: 30, kind: 'image', authId: '710001' },
  ];
  // The row is spread last and overrides the defaults, as the image post does with kind and
  // authId. Ids follow the position: the sixth row, a published one, gets video 61006, which has
  // figures in filledSpace, and the eighth gets 80008, the task that the submitted request names.
  return rows.map(({ hours, ...row }, index) => ({
    taskId: String(80_001 + index),
    kind: 'video',
    authId: index % 2 === 0 ? '720001' : '710001',
    title: '',
    fileIds: [String(61_001 + index)],
    createdAt: now - hours * HOUR_MS,
    ...row,
  }));
}

function requestsAt(now: number): MatrixRequest[] {
  // One video for two accounts, so approving such a request makes two tasks.
  const video = (title: string, more: Data = {}): Data => ({
    tasks: ['720001', '720002'].map((authId) => ({
      precheck: 1,
      videoSource: 1,
      fileId: '61020',
      authType: 2,
      authId,
      videoTitle: title,
      postType: 1,
      privacyLevel: 'PUBLIC_TO_EVERYONE',
      ...more,
    })),
  });
  const scheduled = { scheduledReleaseTime: utcText(now + 3 * DAY_MS) };
  const post = {
    postType: 2,
    authId: '710001',
    postTitle: '示例 · 收纳五件套',
    images: ['62001', '62002'].map((fileId) => ({ imageSource: 1, fileId, shopGroupType: 1 })),
  };
  // Five of the six states appear; submitting does not. The unknown row is the one that
  // resolveRequest can act on, as it accepts no other state.
  const rows: Pick<MatrixRequest, 'title' | 'state' | 'payload' | 'taskIds'>[] = [
    {
      title: '示例 · 周末专场预告',
      state: 'pending',
      payload: video('示例 · 周末专场预告 #desk', scheduled),
    },
    {
      title: '示例 · 新品抢先看',
      state: 'unknown',
      payload: video('示例 · 新品抢先看'),
    },
    { title: '示例 · 收纳五件套', state: 'submitted', payload: post, taskIds: ['80008'] },
    {
      title: '示例 · 旧款清仓',
      state: 'rejected',
      payload: video('示例 · 旧款清仓'),
    },
    { title: '示例 · 素材已删除', state: 'failed', payload: video('示例 · 素材已删除') },
  ];
  // Newest first: ids count down from 40005 while ages go 1, 21, 41, 61 and 81 hours. createdAt is
  // in seconds here, unlike a task's. The operation is read off the payload, since only the image
  // post has images.
  return rows.map((row, index) => ({
    id: String(40_005 - index),
    requestId: `demo-request-${index}-000000`,
    operation: 'images' in row.payload ? 'image_create' : 'video_create',
    actor: index === 0 ? 'demo-editor' : 'demo',
    createdAt: Math.floor((now - (index * 20 + 1) * HOUR_MS) / 1_000),
    ...row,
  }));
}

function filledSpace(now: number): MatrixSpace {
  // In seconds, as periodsOf needs it. The grant below began 20 days ago and lasts 90, so 70 are
  // left. The seeded tasks all fall within it and use two of its five accounts, 720001 and 710001;
  // approving the pending request adds 720002 and makes three.
  const begun = Math.floor((now - 20 * DAY_MS) / 1_000);
  const sold = {
    tiktokUsername: 'demo.desk.living',
    currency: 'USD',
    startTime: utcText(now - 2 * DAY_MS),
    endTime: utcText(now),
  };
  // emptySpace goes first: the code and nextId come from it, and the lists that follow replace its
  // empty ones.
  return {
    ...emptySpace(true),
    accounts: accountsAt(now),
    labels,
    products,
    assets: assetsAt(now),
    figures: {
      '61006': [
        {
          ...sold,
          tiktokVideoId: '7390000000000000001',
          orderNum: 42,
          itemSoldCount: 47,
          amount: 2_815.3,
          anchorDisplayRate: 0.6128,
          clickThroughRate: 0.0473,
        },
      ],
      // Some figures come days later.
      '61025': [{ ...sold, tiktokVideoId: '7390000000000000002', orderNum: 3, amount: 177 }],
    },
    tasks: tasksAt(now),
    requests: requestsAt(now),
    orders: [
      {
        id: 'DEMOMX00001',
        requestId: 'demo-grant-0000000',
        planId: 'matrix-both',
        name: '示例标准版',
        state: 'paid',
        method: 'grant',
        priceFen: 0,
        points: 0,
        accounts: 5,
        days: 90,
        createdAt: begun,
        paidAt: begun,
      },
    ],
  };
}
