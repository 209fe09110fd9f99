/**
 * Lists which operations a window may name in each area of the workbench, and checks a request
 * against that list by exact name. The office names form a list of their own because the local
 * routes use it as well, to pick out the same operations.
 */
export const officeOperations = [
  'officeStatus',
  'officeConnect',
  'officeAuthorize',
  'officeConfirmAuthorization',
  'officeCancel',
  'officeDisconnect',
  'officeOpenAuthorization',
];

const channelOperations = `
  openPortal status connect disconnect sendDraft publishWeChat wechatPublication
  scanBegin scanStatus scanDisconnect scanVerify scanCancel
  wechatMetrics wechatDrafts wechatArticles wechatPreview wechatMassSend wechatMassStatus
  wechatReceipts wechatCover wechatUpdateDraft wechatReadDraft wechatVerify
  wecomStatus wecomConnect wecomVerify wecomDisconnect wecomResource
  archiveStatus archiveConnect archiveSync archiveList archiveDisconnect archiveAutomation
  agentDrafts removeAgentDraft`;

/**
 * Trims first, since a text that begins with a line break, like `channelOperations`, would
 * otherwise yield an empty first name.
 */
const words = (text: string) => text.trim().split(/\s+/);

/** All that a window may ask of the workbench. */
const workbenchAreas: Record<string, readonly string[]> = {
  library: words(
    'list upload download delete createFolder renameFolder moveFile openOffice createOffice',
  ),
  media: words('catalog generate status'),
  enterprise: words(
    'list create member project import delete document edit search staff transfer billing',
  ),
  workbench: words('models quote run recover mobile-link phone-chat'),
  cloud: words('list quote submit cancel review delete sync-history matrix'),
  publishing: [
    ...words(channelOperations),
    ...officeOperations,
    'connectorPreferences',
    'connectorToggle',
  ],
};

export function isWorkbenchOperation(area: string, operation: string): boolean {
  // `Object.hasOwn` keeps inherited names such as `constructor` from counting as areas. The
  // `typeof` test matters at run time, when the declared type no longer holds anyone to a string.
  const isArea = typeof area === 'string' && Object.hasOwn(workbenchAreas, area);
  return isArea && (workbenchAreas[area]?.includes(operation) ?? false);
}
