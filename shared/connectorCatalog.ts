/**
 * Keeps one table of services from which the id type, the ordered id list and the guard are all
 * derived, so a new entry needs no second registration. The `satisfies` check holds each entry to
 * this shape, yet leaves the exact keys for the type.
 */
interface Connector {
  title: string;
  description: string;
  /**
   * Not unique: both WeCom entries have `wecom`, and Sorvel has none.
   */
  platform?: string;
  /** The label of the button that connects or opens it. */
  action: string;
}

/** The outside services that an account can connect, in the order in which they are shown. */
export const connectorCatalog = {
  feishu: {
    title: '飞书',
    description: '在本机授权，交给 Agent 查找和编辑飞书云文档。',
    platform: 'feishu',
    action: '连接飞书',
  },
  'tencent-docs': {
    title: '腾讯文档',
    description: '连接腾讯文档官方 MCP，在对话里读取和编辑在线文档。',
    platform: 'tencent-docs',
    action: '连接腾讯文档',
  },
  wps: {
    title: 'WPS',
    description: '连接金山文档或 WPS 365，由 Agent 操作已授权的云文档。',
    platform: 'wps',
    action: '连接 WPS',
  },
  'wechat-publisher': {
    title: '微信公众号',
    description: '管理公众号图文、粉丝标签、菜单、客服消息、素材与统计。',
    platform: 'wechat',
    action: '连接公众号',
  },
  'wecom-documents': {
    title: '企业微信文档',
    description: '浏览企业微盘，读取在线文档和智能表格，导入企业知识库。',
    platform: 'wecom',
    action: '打开企业文档',
  },
  'wecom-archive': {
    title: '企业微信会话存档',
    description: '同步已授权的会话记录，按发送人和关键词检索。',
    platform: 'wecom',
    action: '打开会话存档',
  },
  sorvel: {
    title: 'Sorvel',
    description: '在对话中查询Sorvel项目并生成图片和视频。',
    action: '连接Sorvel',
  },
} satisfies Record<string, Connector>;

export type ConnectorId = keyof typeof connectorCatalog;

/**
 * The cast is needed because `Object.keys` is typed as plain strings.
 */
export const connectorIds = Object.keys(connectorCatalog) as ConnectorId[];

export function isConnectorId(value: unknown): value is ConnectorId {
  // Own keys only: `toString` is refused, though `in` would find it.
  return typeof value === 'string' && Object.hasOwn(connectorCatalog, value);
}
