import type { ConnectorId } from '../../../shared/connectorCatalog.ts';

interface OfficeConnector {
  name: string;
  /** The entry of the connectors' menu that pauses it. */
  preference: ConnectorId;
}

/** The online office services that an account can connect, in the order of every list of them. */
export const officeConnectorNames = {
  feishu: { name: '飞书', preference: 'feishu' },
  'tencent-docs': { name: '腾讯文档', preference: 'tencent-docs' },
  kdocs: { name: '金山文档（个人）', preference: 'wps' },
  wps365: { name: 'WPS 365（企业）', preference: 'wps' },
} satisfies Record<string, OfficeConnector>;

export type OfficeConnectorId = keyof typeof officeConnectorNames;
/** These work through a command-line tool of their maker. */
export type OfficeCliId = Exclude<OfficeConnectorId, 'tencent-docs'>;

export const officeConnectorIds = Object.keys(officeConnectorNames) as OfficeConnectorId[];

export function isOfficeConnectorId(value: unknown): value is OfficeConnectorId {
  return typeof value === 'string' && Object.hasOwn(officeConnectorNames, value);
}
