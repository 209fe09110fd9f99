/**
 * What the agent may ask of the TikTok matrix, told so that a model can do it from this alone. The
 * ids of the examples only show their form.
 */

export interface MatrixAgentOperation {
  /** Files a request that waits for the space's owner; every other operation only reads. */
  readonly isRequest?: true;
  readonly description: string;
  /** One line each: the name, its type and whether it is needed, and what it means. */
  readonly parameters: readonly string[];
  /** Valid parameters. */
  readonly example: object;
}

const paging = [
  'pageNum（整数，必填）：页码，从 1 起',
  'pageSize（整数，必填）：每页条数，最多 100。回答含 records、pages（总页数）和 total',
];
const firstPage = { pageNum: 1, pageSize: 20 };

const accountFilter = [
  ...paging,
  'username（文本，可选）：按用户名或备注搜索',
  'labelId（文本，可选）：只看带此标签的账号，编号来自 labels',
];
const assetIds = [
  'uploadedFileIds（文本数组）：素材的 fileId，来自 assets',
  'folderIds（文本数组）：文件夹的 folderId。两者至少填一项，不传空数组',
];

/** Tasks and image posts both have these fields. */
const postFields = [
  'scheduledReleaseTime（文本，可选）：发布时间，UTC，格式 YYYY-MM-DD HH:MM:SS，须在未来。不填则审核后尽快发布',
  'remark（文本，可选）：内部备注，不会发布',
  'musicId、musicTitle、musicAuthor（文本，可选）：配乐，取自 music 的 id、title、author。用配乐时前两项必填',
];

export const matrixAgentOperations = {
  traffic: {
    description: '列出流量账号。quotaStatus 为 1 且没有 subAccountId 的账号才能发布',
    parameters: accountFilter,
    example: firstPage,
  },
  creators: {
    description: '列出达人账号，可带货。quotaStatus 为 1 且没有 subAccountId 的账号才能发布',
    parameters: accountFilter,
    example: { ...firstPage, username: 'desk' },
  },
  products: {
    description: '查看一个达人账号可带货的商品、价格和销量',
    parameters: [
      'authId（文本，必填）：达人账号的授权编号，来自 creators',
      ...paging,
      'title（文本，可选）：按标题搜索',
      'productId（文本，可选）：核对某个商品是否可用',
    ],
    example: { ...firstPage, authId: '710001', productId: '17290001' },
  },
  assets: {
    description: '列出一个文件夹中已上传的视频或图片。type 为 1 的是文件夹，其余是素材',
    parameters: [
      'assetType（整数，必填）：1 视频，2 图片',
      'sourceType（整数，必填）：固定为 2',
      'folderId（文本，必填）：文件夹编号，"0" 为根目录',
      ...paging,
    ],
    example: { ...firstPage, assetType: 1, sourceType: 2, folderId: '0' },
  },
  asset_status: {
    description:
      '查看素材的发布状态和带货数据。postStatus：0 未发布，1 已发布，2 发布中，-1 发布失败。缺失的数值不等于零',
    parameters: assetIds,
    example: { uploadedFileIds: ['61006'] },
  },
  labels: {
    description: '列出账号标签和各标签的账号数',
    parameters: ['authType（整数，必填）：1 达人账号，2 流量账号'],
    example: { authType: 1 },
  },
  videos: {
    description:
      '查看视频发布任务。status：100 已提交，200 等待预检，250 预检中，300 等待发布，350 发布中，500 发布完成，800 失败或终止。时间为 UTC',
    parameters: [
      ...paging,
      'taskId（文本，可选）：只看这个任务',
      'status（整数，可选）：只看这种状态',
    ],
    example: { ...firstPage, status: 300 },
  },
  images: {
    description: '查看一个达人账号的图文发布任务，状态同 videos。时间为 UTC',
    parameters: [
      'authId（文本，必填）：达人账号的授权编号，来自 creators',
      ...paging,
      'taskId（文本，可选）：只看这个任务',
    ],
    example: { ...firstPage, authId: '710001' },
  },
  music: {
    description: '查找一个达人账号可用的配乐。has_more 为真时还有下一页',
    parameters: [
      'authId（文本，必填）：达人账号的授权编号，来自 creators',
      'keyword（文本，可选）：关键词',
      'search_id、page_token（文本，可选）：读下一页时传上次回答的 search_id 和 next_page_token',
    ],
    example: { authId: '710001', keyword: '清晨' },
  },
  video_create: {
    isRequest: true,
    description: '申请发布视频。只送交审核，负责人核准之前不会发布，同一内容不要重复提交',
    parameters: [
      'tasks（对象数组，必填）：每个账号的每条视频各一项，最多 100 项。以下都是每一项的字段',
      'videoSource（整数，必填）：固定为 1',
      'fileId（文本，必填）：视频素材编号，来自 assets（assetType 为 1）',
      'authType（整数，必填）：1 达人账号，2 流量账号',
      'authId（文本，必填）：账号的授权编号，来自 creators 或 traffic，须与 authType 一致',
      'videoTitle（文本，必填）：作品标题与话题',
      'postType（整数）：流量账号必填，1 发布，2 保存为草稿。达人账号不填',
      'privacyLevel（文本）：流量账号且 postType 为 1 时必填，SELF_ONLY 仅自己，PUBLIC_TO_EVERYONE 公开，MUTUAL_FOLLOW_FRIENDS 互相关注',
      'productId（文本）：达人账号必填，先用 products 核对该账号有此商品。流量账号不填',
      'productTitle（文本）：达人账号必填，商品锚点标题，最多 30 个字',
      'precheck（0 或 1，可选）：启用预审，建议为 1',
      'aigc、disableComment、disableDuet、disableStitch、brandContentToggle、brandOrganicToggle（0 或 1，可选）：AI 生成内容、禁止评论、禁止合拍、禁止拼接、付费推广、自有业务推广',
      ...postFields,
    ],
    example: {
      tasks: [
        {
          videoSource: 1,
          fileId: '61020',
          authType: 2,
          authId: '720001',
          videoTitle: '三步理好桌面线缆 #desksetup',
          postType: 1,
          privacyLevel: 'PUBLIC_TO_EVERYONE',
          precheck: 1,
          scheduledReleaseTime: '2030-01-31 12:30:00',
        },
        {
          videoSource: 1,
          fileId: '61020',
          authType: 1,
          authId: '710001',
          videoTitle: '三步理好桌面线缆 #desksetup',
          productId: '17290008',
          productTitle: '理线槽套装',
          precheck: 1,
        },
      ],
    },
  },
  image_create: {
    isRequest: true,
    description:
      '申请以一个达人账号发布带货图文。只送交审核，负责人核准之前不会发布，同一内容不要重复提交',
    parameters: [
      'authId（文本，必填）：达人账号的授权编号，来自 creators',
      'postTitle（文本，必填）：作品标题与话题',
      'postType（整数，必填）：1 关联商品（所有图片同一商品），2 关联店铺，3 一图一品',
      'images（对象数组，必填）：按展示顺序，最多 35 张。每项含 imageSource（固定为 1）和 fileId（图片素材编号，来自 assets，assetType 为 2）。postType 为 2 时每项另填 shopGroupType（固定为 1）；否则每项另填 productId（先用 products 核对）和 linkTitle（商品锚点标题，最多 30 个字）',
      ...postFields,
    ],
    example: {
      authId: '710001',
      postTitle: '桌面收纳的两个细节 #desksetup',
      postType: 3,
      images: [
        { imageSource: 1, fileId: '62005', productId: '17290009', linkTitle: '桌面收纳盒' },
        { imageSource: 1, fileId: '62006', productId: '17290010', linkTitle: '羊毛毡桌垫' },
      ],
    },
  },
} as const satisfies Readonly<Record<string, MatrixAgentOperation>>;
