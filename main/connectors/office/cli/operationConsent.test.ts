/*
 * Checks on plain values, with neither a dialog nor a program, which calls need the user's word,
 * how a file enters a tool's parameters, and how identifiers are found in answers and confirmed by
 * reading back.
 */
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeConnectorId } from '../officeConnectors.ts';
import { fillOfficeContentField, isRiskyOfficeOperation } from './operationConsent.ts';
import { findResultField, verifyByReadBack } from './toolResults.ts';

// Some rows guard against too broad a match: "collaborators" is ignored where the table marks a
// tool as reading, "dropbox" does not count as "drop", and a verb of "set" hides the mode
// "replace".
test.each<[OfficeConnectorId, string, JsonObject, boolean]>([
  ['feishu', 'base +field-update', {}, true],
  ['feishu', 'drive +member-list', {}, true],
  ['feishu', 'docs +update', { command: 'append' }, false],
  ['feishu', 'docs +update', { command: 'block_delete' }, true],
  ['kdocs', 'wps.tables.row', {}, true],
  ['kdocs', 'wps.comments.list', {}, false],
  ['kdocs', 'drive.upload_replace_file', {}, true],
  ['feishu', 'drive +secure-label-update', {}, true],
  ['kdocs', 'dbsheet.create_webhook', {}, true],
  ['kdocs', 'drive.list_document_collaborators', {}, false],
  ['tencent-docs', 'manage.set_privilege', { policy: 3 }, true],
  ['tencent-docs', 'smartcanvas.edit', { action: 'INSERT_AFTER' }, false],
  ['tencent-docs', 'smartcanvas.edit', { action: 'delete' }, true],
  ['wps365', 'sheet_update', { mode: 'Replace' }, true],
  ['wps365', 'sheet_update', { verb: 'set', mode: 'replace' }, false],
  ['wps365', 'drive_dropbox', {}, false],
])('%s %s %j needs the word of the user: %s', (connector, tool, parameters, expected) => {
  expect(isRiskyOfficeOperation(connector, tool, parameters)).toBe(expected);
});

test('a file fills the field for its content and what else the tool asks about it', () => {
  const upload = { bytes: Buffer.from('abc'), mime: 'image/png', name: 'a.png' };
  const declared = { content: {}, image_base64: {}, file_name: {}, image_type: {}, filename: {} };
  const given = { local_file: '/a.png', filename: 'b.png' };
  // image_base64 wins over content, although content is declared first, because the order of the
  // function's own list decides. The given filename is kept, and local_file is dropped.
  expect(fillOfficeContentField(given, declared, upload)).toEqual({
    image_base64: 'YWJj',
    file_name: 'a.png',
    image_type: 'png',
    filename: 'b.png',
  });
  expect(() => fillOfficeContentField(given, { id: {} }, upload)).toThrow('未声明本地图片内容字段');
});

// An empty identifier is passed over and a number comes back as text. The long one exceeds
// Number.MAX_SAFE_INTEGER, so parsing it as a number would change its digits.
test.each([
  [{ data: [{ id: '' }, { id: 7 }] }, '7'],
  ['{"object_id":1,"id":90071992547409931}', '90071992547409931'],
  [' {"data":"{\\"id\\":\\"x\\"}"}', 'x'],
  ['[broken', undefined],
  ['id', undefined],
])('the identifier in %j is %s', (value, expected) => {
  expect(findResultField(value, 'id')).toBe(expected);
});

test('only the whole identifier counts when a picture is looked for', async () => {
  const read = async () => '<Image src="abc/1.png" />';
  expect(await verifyByReadBack({}, 'abc/1.png', read)).toEqual({ verified: true });
  // "abc/1" is only the beginning of the identifier in the answer, so it must not count.
  expect(await verifyByReadBack({}, 'abc/1', read)).toMatchObject({ verified: false });
  const fail = () => Promise.reject(new Error('away'));
  expect(await verifyByReadBack({}, 'abc/1', fail)).toMatchObject({ verified: false });
});
