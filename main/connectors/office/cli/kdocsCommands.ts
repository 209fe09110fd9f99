/*
 * Describes the KDocs commands as tools and runs them for an agent. A name is looked up in the
 * command table first, so one that isn't there never reaches the program. Parameters travel as one
 * JSON text, on the command line or, when too long, in a file in a temporary folder. The bytes of
 * a local file are merged into them as base64 just before the run.
 */
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { rm } from '../../../../agent-server/config/busyFiles.ts';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import { type CliRunner, describeCommand, type PreparedCall } from './cliConnector.ts';
import { kdocsCommandTable } from './kdocsCommandTable.ts';
import type { LocalFileUpload } from './operationConsent.ts';

/** Longer parameters go through a file. */
const LONGEST_ARGUMENT = 11_999;
const REQUEST_FILE = 'request.json';

const localFile = { type: 'string', description: '本地绝对路径，客户端代填 content_base64' };

export const kdocsCommandTools = (): OfficeTool[] =>
  [...kdocsCommandTable].map(([name, { description, isRead }]) => ({
    name,
    description: describeCommand(name, description),
    inputSchema: {
      type: 'object',
      ...(name.startsWith('drive.upload_') && { properties: { local_file: localFile } }),
      additionalProperties: true,
    },
    write: !isRead,
  }));

function findArgv(name: string): readonly string[] {
  const command = kdocsCommandTable.get(name);
  if (!command) throw new Error('未找到金山文档工具。');
  return command.argv;
}

export async function readKdocsUsage(name: string, { run }: CliRunner): Promise<string> {
  return run(['help', ...findArgv(name)]);
}

export async function runKdocsCommand(
  name: string,
  parameters: JsonObject,
  { run, assertActive }: CliRunner,
): Promise<string> {
  const argv = findArgv(name);
  const text = JSON.stringify(parameters);
  assertActive();
  if (text.length <= LONGEST_ARGUMENT) return run([...argv, '--args', text]);
  const folder = await mkdtemp(join(tmpdir(), 'orvane-doc-'));
  try {
    await writeFile(join(folder, REQUEST_FILE), text, { flag: 'wx', mode: 0o600 });
    // Checked again, as the account may have changed while the folder and the file were being
    // made.
    assertActive();
    // await keeps the folder until the program has ended; a bare return would let finally delete
    // it too early.
    return await run([...argv, '--file', REQUEST_FILE], folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** How each command that takes a file wants to hear of it, besides its content. */
const fileDetails = new Map<string, (upload: LocalFileUpload) => JsonObject>([
  ['drive.upload_new_file', ({ name }) => ({ name })],
  ['drive.upload_replace_file', () => ({})],
  ['drive.upload_attachment', ({ name, mime }) => ({ filename: name, content_type: mime })],
]);

export function prepareKdocsCommand(
  name: string,
  { local_file: file, ...parameters }: JsonObject,
  runner: CliRunner,
): PreparedCall {
  // Called just for its error, so that an unknown name fails now and not after the user has
  // agreed.
  findArgv(name);
  const detailsOf = fileDetails.get(name);
  if (file !== undefined && !detailsOf) throw new Error('该金山操作不接受本地文件。');
  return (upload) => {
    const content = upload && { content_base64: upload.bytes.toString('base64') };
    const details = upload && detailsOf?.(upload);
    // Later parts win: the caller's parameters may replace the name in details, but not the
    // content of the upload.
    return runKdocsCommand(name, { ...details, ...parameters, ...content }, runner);
  };
}
