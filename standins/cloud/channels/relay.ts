/** Calls of WeChat and WeCom for accounts that were authorised by scan. */
import { CodedRefusal } from '../../services/codedRefusal.ts';
import { answerWeChat } from '../../services/weChat/officialAccount.ts';
import { findDriveFile, readCompany } from '../../services/weCom/company.ts';
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import type { Account } from '../state.ts';
import { findAuthorised } from './scans.ts';

const LARGEST_FILE = 8 * 1024 * 1024;

/** These operations of the agent have a state here; the others are simply accepted. */
const appPaths = new Map([
  ['draft_count', 'draft/count'],
  ['draft_add', 'draft/add'],
  ['draft_delete', 'draft/delete'],
  ['publish_draft', 'freepublish/submit'],
  ['publication_status', 'freepublish/get'],
  ['mass_by_tag', 'message/mass/sendall'],
  ['mass_by_users', 'message/mass/send'],
  ['mass_status', 'message/mass/get'],
  ['material_image', 'material/add_material'],
  ['temporary_image', 'media/upload'],
  ['article_image', 'media/uploadimg'],
  ['users_list', 'user/get'],
  ['autoreply', 'get_current_autoreply_info'],
  ['article_detail', 'datacube/getarticletotaldetail'],
]);
/**
 * These are paths as they stand after the lookup in appPaths. service_avatar has no entry there,
 * so its name serves as its path.
 */
const uploads = ['material/add_material', 'media/upload', 'media/uploadimg', 'service_avatar'];

/**
 * Turns an endpoint into an address and lets the stored official account answer. "app:draft_add"
 * becomes draft/add and then /cgi-bin/draft/add, while "app:article_detail" becomes
 * /datacube/getarticletotaldetail without that prefix. An app name that is not in the map is used
 * as the path itself, and an endpoint without "app:" is taken as it is.
 */
function askWeChat(service: Service, owner: Account, data: Data) {
  const { official } = findAuthorised(service, owner, data);
  const endpoint = textOf(data['endpoint']);
  const name = endpoint.startsWith('app:') ? endpoint.slice(4) : '';
  const path = name ? (appPaths.get(name) ?? name) : endpoint;
  const payload = (data['payload'] ?? {}) as Data;
  // An upload needs an image that decodes to at least one byte. The code thrown here reaches the
  // user through withCode.
  if (uploads.includes(path) && !Buffer.from(textOf(payload['image']), 'base64').length) {
    throw new CodedRefusal(41_005, 'media data missing');
  }
  const address = path.startsWith('datacube/') ? `/${path}` : `/cgi-bin/${path}`;
  const answer = answerWeChat(official!, address, payload, service.now());
  // Keeps whatever the answer changed in the official account. A refusal thrown by answerWeChat
  // skips this.
  service.state.save();
  return answer;
}

function askWeCom(service: Service, owner: Account, data: Data) {
  // Called only for its refusal: without an authorisation for this account nothing below is read.
  findAuthorised(service, owner, data);
  const { space, user, folder, file, doc, sheet, start = 0 } = data;
  // Carries the position under both names, so that one object serves the file list and the sheet
  // records.
  const page = { start, offset: start, limit: 50 };
  switch (data['kind']) {
    case 'driveList':
      // At the top of a space no folder is given, and the space's own id stands as the parent.
      return readCompany('wedrive/file_list', {
        userid: user,
        spaceid: space,
        fatherid: folder || space,
        ...page,
      });
    case 'driveDownload': {
      const bytes = findDriveFile(file);
      if (bytes.length <= LARGEST_FILE) return { base64: bytes.toString('base64') };
      throw new Refusal(413, '只支持预览和导入 8 MiB 以内的微盘文件。');
    }
    case 'docRead':
      return readCompany('wedoc/document/get', { docid: doc });
    case 'sheetRead':
      return readCompany('wedoc/smartsheet/get_records', { docid: doc, sheet_id: sheet, ...page });
    default:
      throw new Refusal(400, '未知的企业微信资源操作。');
  }
}

/** The user reads the code, and the application tells a refusal by it. */
function withCode<Answer>(maker: string, work: () => Answer): Answer {
  // The work must be synchronous, for the rejection of a returned promise would pass this catch
  // by.
  try {
    return work();
  } catch (error) {
    // Other errors, such as the 404 of findAuthorised, keep their own status and text. A coded one
    // becomes a 422 that names the code, for instance 41005.
    if (!(error instanceof CodedRefusal)) throw error;
    throw new Refusal(422, `${maker}接口返回错误码 ${error.code}。请检查授权范围。`);
  }
}

export const relayActions = (service: Service) => ({
  scanWeChat: (owner: Account, data: Data) =>
    withCode('微信', () => askWeChat(service, owner, data)),
  scanWeComResource: (owner: Account, data: Data) =>
    withCode('企业微信', () => askWeCom(service, owner, data)),
});
