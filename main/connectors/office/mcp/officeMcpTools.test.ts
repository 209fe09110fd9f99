/*
 * Tests the Tencent Docs and WPS 365 tools against the services from officeServices.ts. One part
 * checks names alone: which count as reading, which as writing and which get no kind. The others
 * open real client sessions and cover endless paging, a write whose answer is lost, and the
 * listing and cutting of WPS 365 results after a login.
 */
import { expect, test } from 'vitest';
import { tencentDocs, wps365 } from '../testing/officeServices.ts';

/**
 * Static imports are evaluated first, so officeServices.ts has run before these modules load.
 */
const { openOfficeMcpClient } = await import('./officeMcpClient.ts');
const { callOfficeMcpTool, classifyOfficeMcpTool, listOfficeMcpTools } =
  await import('./officeMcpTools.ts');
const { installOfficeCli } = await import('../programs/installOfficeCli.ts');
const { officeCliEnvironment, runOfficeCli } = await import('../programs/runOfficeCli.ts');

// Reading has to be recognised: "sheet.cells" names no action and counts as a write, and so does
// "get_and_update" despite its "get". The last name is 129 characters long and gets no kind.
test.each([
  ['manage.recent_online_file', 'tencent-docs', 'read'],
  ['ocr.extract', 'tencent-docs', 'read'],
  ['doc.compare_documents', 'tencent-docs', 'read'],
  ['manage.export_progress', 'tencent-docs', 'read'],
  ['smartsheet.update_progress', 'tencent-docs', 'write'],
  ['file.rename', 'tencent-docs', 'write'],
  ['sheet.cells', 'tencent-docs', 'write'],
  ['get_and_update', 'tencent-docs', 'write'],
  ['getter.downloads', 'tencent-docs', 'write'],
  ['read_token', 'tencent-docs', undefined],
  ['drive-admin-list', 'wps365', undefined],
  ['contacts_list', 'wps365', undefined],
  ['Sheet_Get', 'wps365', 'read'],
  ['read file', 'tencent-docs', undefined],
  [`read_${'a'.repeat(124)}`, 'tencent-docs', undefined],
] as const)('%s of %s counts as %s', (name, connector, kind) => {
  expect(classifyOfficeMcpTool(name, connector)).toBe(kind);
});

const token = 'orvane-demo-tencent-docs';

test('a list of tools that never ends is refused', async () => {
  const settings = { connector: 'tencent-docs', token } as const;
  const listed = openOfficeMcpClient(settings, (client) => {
    const request = client.request.bind(client);
    // Passes on the real answer but overwrites its cursor, so no page is ever the last. The
    // original request was bound beforehand; otherwise the loop would call itself.
    const loop = async (...args: Parameters<typeof request>) => ({
      ...((await request(...args)) as object),
      nextCursor: '0',
    });
    return listOfficeMcpTools(Object.assign(client, { request: loop }), 'tencent-docs');
  });
  await expect(listed).rejects.toThrow('平台工具列表分页异常');
});

test('a write whose answer is lost fails with the advice to read back first', async () => {
  const settings = { connector: 'tencent-docs', token } as const;
  // The record outlives a single test; entries left from an earlier session could satisfy the wait
  // for GET below.
  tencentDocs.requests.length = 0;
  const written = openOfficeMcpClient(settings, async (client) => {
    // The client also asks whether the service would send something by itself.
    const methods = () => tencentDocs.requests.map(({ method }) => method);
    // Until the GET has arrived, it could take the disturbance that is meant for the tool call.
    await expect.poll(methods).toContain('GET');
    tencentDocs.disturbNext('/openapi/mcp', { connection: 'unanswered' });
    const parameters = { title: '周报' };
    return callOfficeMcpTool(client, 'tencent-docs', 'smartcanvas.create', parameters);
  });
  await expect(written).rejects.toThrow('回读后再决定是否重试');
  const titles = [...tencentDocs.double.documents.values()].map(({ title }) => title);
  // Exactly one document shows both that the write took effect and that it was not sent again.
  expect(titles.filter((title) => title === '周报')).toHaveLength(1);
});

test("WPS 365 serves the user's own rights alone, and long results are cut", async () => {
  // The login is awaited only further down, because it needs the confirmation that onOutput posts
  // once a code appears in the output.
  const login = runOfficeCli('lin', 'wps365', ['auth', 'login', '--device'], {
    onOutput: (text) => {
      const code = /code=(\w+)/.exec(text)?.[1];
      if (code) void fetch(`${wps365.address}/auth/device?code=${code}`, { method: 'POST' });
    },
  });
  await login;
  const program = await installOfficeCli('wps365');
  const settings = {
    connector: 'wps365',
    program,
    env: officeCliEnvironment('lin', 'wps365'),
  } as const;
  // Both calls share one session.
  const [tools, long] = await openOfficeMcpClient(settings, async (client) => [
    await listOfficeMcpTools(client, 'wps365'),
    await callOfficeMcpTool(client, 'wps365', 'sheet_get_all', {}),
  ]);
  expect(tools.map(({ name, write }) => [name, write])).toEqual([
    ['drive_search', false],
    ['airpage_read', false],
    ['airpage_append', true],
    ['sheet_get_all', false],
  ]);
  expect(tools[0]?.inputSchema).toMatchObject({
    properties: { keyword: { type: 'string' } },
    required: ['keyword'],
  });
  // Searches the whole listing, input schemas included.
  expect(JSON.stringify(tools)).not.toContain('token_type');
  // The "s" flag lets the dot match line breaks, so the preview must have exactly 120,000
  // characters of whatever kind.
  expect(long).toMatchObject({ truncated: true, preview: expect.stringMatching(/^.{120000}$/s) });
});
