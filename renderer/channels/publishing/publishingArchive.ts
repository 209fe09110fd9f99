/*
 * Packs one draft and its attachments into a zip in memory: title, text and instructions as text
 * files, the attachments in a folder beside them.
 */
import {
  channelPlatformNames,
  type PublishingChannel,
} from '../../../shared/publishingChannels.ts';
import { safeFileName } from '../../shell/files/safeFileName.ts';
import { channelFields, type PublishingDraft } from './publishingDrafts.ts';

/** What is handed over for publishing by hand, as a zip archive. */
export async function buildPublishingArchive(
  channel: PublishingChannel,
  { title, body, notes }: PublishingDraft,
  attachments: readonly File[],
): Promise<Blob> {
  const { default: JSZip } = await import('jszip');
  const zip = new JSZip();
  zip.file('标题.txt', title);
  zip.file('正文.txt', body);
  const instructions = [
    `渠道：${channelPlatformNames[channel]}`,
    `${channelFields[channel].notes}：`,
    notes,
    '',
    '在官方创作后台核对正文、素材和预览后手工发布。',
  ];
  zip.file('交付说明.txt', instructions.join('\n'));
  for (const [index, file] of attachments.entries()) {
    // The number keeps the order of the list and keeps equal names apart: two files called `a.png`
    // start with `1-` and `2-`.
    zip.file(`素材/${index + 1}-${safeFileName(file.name)}`, await file.arrayBuffer());
  }
  return zip.generateAsync({ type: 'blob', compression: 'STORE' });
}
