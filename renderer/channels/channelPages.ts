/** The makers' pages at which people find what they need to connect an account. */
export const channelPages = {
  weChatDevelopers: 'https://developers.weixin.qq.com/platform',
  weComAdmin: 'https://work.weixin.qq.com/wework_admin/frame',
  weComScanGuide: 'https://developer.work.weixin.qq.com/document/',
} as const;
