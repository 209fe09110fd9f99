/** Tencent Docs takes pictures in two steps, which the agent gets as one tool. */
import { cutText } from '../../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import { fillOfficeContentField, type LocalFileUpload } from '../cli/operationConsent.ts';
import { findResultField, verifyByReadBack } from '../cli/toolResults.ts';
import type { OfficeTool } from '../officeTool.ts';
import { type OfficeToolCall, propertiesOf } from './officeMcpTools.ts';

const INSERT_IMAGE = 'insert_image';
const LONGEST_ALT = 200;
const READ_BACK_SIZE = 100;

/**
 * Answers both steps or nothing usable, since an upload without an edit would leave a picture that
 * appears nowhere. "smartcanvas.upload_image" and "upload_image" fit, "batch_upload_image" does
 * not.
 */
function findImageTools(tools: readonly OfficeTool[]) {
  const writing = tools.filter(({ write }) => write);
  const upload = writing.find(({ name }) => /(?:^|\.)upload_image$/.test(name));
  const edit = writing.find(({ name }) => name === 'smartcanvas.edit');
  return upload && edit && { upload, edit };
}

/** A list with the one tool, or an empty one when the service has its own or lacks a step. */
export function tencentDocsInsertImageTool(tools: readonly OfficeTool[]): OfficeTool[] {
  const found = findImageTools(tools);
  if (!found || tools.some(({ name }) => name === INSERT_IMAGE)) return [];
  const text = { type: 'string' };
  const properties = {
    file_id: text,
    local_file: text,
    page_id: text,
    id: text,
    alt: text,
    action: { ...text, enum: ['INSERT_AFTER', 'INSERT_BEFORE'] },
    upload: { type: 'object', description: `可选，按 ${found.upload.name} 补充必填参数。` },
  };
  const description =
    '将本地图片上传后插入腾讯智能文档正文，默认追加到末尾。可指定页面、锚点块及前后位置。先读取定位，完成后回读核对。';
  // The other fields are optional: the placement has defaults in prepareTencentDocsImage, and
  // "upload" carries what else the service's own upload tool may demand.
  const inputSchema = { type: 'object', properties, required: ['file_id', 'local_file'] };
  return [{ name: INSERT_IMAGE, description, inputSchema, write: true }];
}

/**
 * The text ends up inside a quoted attribute, so characters that could close it or start markup
 * become spaces: a "b" turns into the letters a and b with blanks around them. Anything but a
 * string gives an empty text.
 */
const plainAlt = (alt: unknown) =>
  typeof alt === 'string' ? cutText(alt.replaceAll(/[<>"'&{}\r\n]/g, ' '), LONGEST_ALT) : '';

/** Checks the parameters; what it answers inserts the picture once the user has agreed. */
export function prepareTencentDocsImage(
  tools: readonly OfficeTool[],
  parameters: JsonObject,
): (upload: LocalFileUpload, call: OfficeToolCall) => Promise<JsonObject> {
  const found = findImageTools(tools);
  const { file_id: fileId, page_id: page, id = '', alt, action = 'INSERT_AFTER' } = parameters;
  const isPlace = action === 'INSERT_AFTER' || action === 'INSERT_BEFORE';
  // These checks run at once and not in the returned function, so a bad target fails before the
  // user is asked and before anything is uploaded.
  if (!found || typeof fileId !== 'string' || !fileId || !isPlace) {
    throw new Error('缺少图片工具或插入目标无效。');
  }
  const pageId = page !== undefined && { page_id: page };

  return async (image, call) => {
    const declared = propertiesOf(found.upload);
    const extra = isObject(parameters['upload']) ? parameters['upload'] : {};
    // Spread after the extra parameters, so the upload goes to the document that was named for the
    // insertion even if "upload" holds another file_id.
    const target = Object.hasOwn(declared, 'file_id') && { file_id: fileId };
    const uploaded = await call(
      found.upload.name,
      fillOfficeContentField({ ...extra, ...target }, declared, image),
    );
    const imageId = findResultField(uploaded, 'image_id') ?? '';
    // A missing id has become an empty string, which fails here too because the pattern needs at
    // least one character. The pattern also excludes quotes and angle brackets, as the id is
    // placed in the markup below unescaped.
    if (!/^[\w./=+-]+$/.test(imageId)) {
      throw new Error('未取得有效 image_id，正文尚未插入，请检查上传结果。');
    }
    const content = `<Image src="${imageId}" alt="${plainAlt(alt)}" />`;
    const result = await call(found.edit.name, {
      file_id: fileId,
      id,
      ...pageId,
      action,
      content,
    });
    const outcome = { image_id: imageId, result };
    const read = tools.find(({ name, write }) => name === 'smartcanvas.read' && !write);
    // The picture has been inserted by now, so a missing read tool is reported as unverified and
    // not thrown; an error could lead the agent to insert it twice.
    if (!read) {
      return { ...outcome, verified: false, message: '未提供回读工具，请查看原文。' };
    }
    const readable = propertiesOf(read);
    // Looks for the image id in the document. Size and page are sent only if the read tool
    // declares them, and the page only if the agent gave one.
    return verifyByReadBack(outcome, imageId, () =>
      call(read.name, {
        file_id: fileId,
        ...(Object.hasOwn(readable, 'size') && { size: READ_BACK_SIZE }),
        ...(Object.hasOwn(readable, 'page_id') && pageId),
      }),
    );
  };
}
