/** What the KDocs tool does with documents: `<service> <method>` with its parameters as JSON. */
import { readFileSync } from 'node:fs';
import type { DocumentCommands } from './contract.ts';
import {
  keepPicture,
  newId,
  readDocuments,
  readPicture,
  saveDocuments,
  type StoredDocument,
  textBlock,
} from './storedDocuments.ts';

/**
 * The JSON is cast to this shape without a check, so every field is optional and each command must
 * cope with those that are absent.
 */
interface Parameters {
  file_id?: string;
  url?: string;
  keyword?: string;
  name?: string;
  content?: string;
  mode?: string;
  content_base64?: string;
  attachment_id?: string;
  file_path?: string;
  params?: {
    blockId?: string;
    index?: number;
    content?: { attrs: { sourceKey: string } }[];
    blockIds?: string[];
  };
}

/**
 * One call as a command sees it. `documents` is the array that is saved after the command, so a
 * command has to change it in place: a new array would be lost.
 */
interface KdocsCall {
  parameters: Parameters;
  folder: string;
  documents: StoredDocument[];
}

/**
 * `drive download-attachment` puts this before a picture's identifier and `wps images.insert`
 * takes it off again, so both must use the same text.
 */
const download = 'https://download.kdocs.cn/';

/**
 * `file_id` wins over `url`, of which only the part behind the last slash counts: an address that
 * ends in `/l/kdocNotes` finds `kdocNotes`. The result is the stored object itself, so changes to
 * its blocks are saved.
 */
function findDocument({ documents, parameters }: KdocsCall): StoredDocument {
  const id = parameters.file_id ?? parameters.url?.split('/').at(-1);
  const found = documents.find((document) => document.id === id);
  if (!found) throw new Error('file not found');
  return found;
}

/** A PNG tells its size at these places. */
const sizeOf = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) });

const commands: Record<string, (call: KdocsCall) => unknown> = {
  'drive read-file': (call) => ({
    status: 'done',
    content: findDocument(call)
      .blocks.map(({ text }) => text ?? '')
      .join('\n'),
  }),
  'drive search-files': ({ documents, parameters: { keyword = '' } }) => ({
    files: documents
      .filter(({ title }) => title.includes(keyword))
      .map(({ id, title }) => ({ file_id: id, name: title })),
  }),
  'drive create-file-with-content': ({ documents, parameters: { name = '', content = '' } }) => {
    const id = newId('kdoc');
    documents.push({ id, title: name, blocks: [textBlock(content)] });
    return { file_id: id, url: `https://www.kdocs.cn/l/${id}` };
  },
  'drive upload-attachment': (call) => {
    // Called only for its error: an unknown document is refused before any picture is kept.
    findDocument(call);
    const bytes = Buffer.from(call.parameters.content_base64 ?? '', 'base64');
    return { object_id: keepPicture(call.folder, bytes), ...sizeOf(bytes) };
  },
  'drive download-attachment': ({ folder, parameters: { attachment_id: id = '' } }) => {
    // The bytes are not needed here. Reading them throws when no such picture was kept, so no
    // address is given for it.
    readPicture(folder, id);
    return { download_url: download + id };
  },
  'otl insert-content': (call) => {
    const { blocks } = findDocument(call);
    const block = textBlock(call.parameters.content ?? '');
    // Any other mode, or none, appends.
    if (call.parameters.mode === 'prepend') blocks.unshift(block);
    else blocks.push(block);
    return { ok: true };
  },
  'otl block-insert': (call) => {
    const { blocks } = findDocument(call);
    // `index` counts from 1, and `splice` from 0: index 3 puts the pictures behind the first two
    // blocks, and the default 1 puts them before all others.
    const { index = 1, content = [] } = call.parameters.params ?? {};
    const pictures = content.map(({ attrs }) => ({ id: newId('blk'), picture: attrs.sourceKey }));
    blocks.splice(index - 1, 0, ...pictures);
    return { blockIds: pictures.map(({ id }) => id) };
  },
  'otl block-query': (call) => ({ blocks: findDocument(call).blocks }),
  'wps comments.list': () => ({ comments: [] }),
  'wps images.insert': (call) => {
    const picture = call.parameters.file_path?.replace(download, '') ?? '';
    // Reading throws for an unknown picture, so no block is added that points to nothing.
    readPicture(call.folder, picture);
    findDocument(call).blocks.push({ id: newId('blk'), picture });
    return { ok: true };
  },
};

/** `call drive.read_file` and `drive read-file` are one. */
function commandOf([first = '', second = '']: readonly string[]): string {
  if (first !== 'call') return `${first} ${second}`;
  const [service, method = ''] = second.split('.');
  return `${service} ${method.replaceAll('_', '-')}`;
}

/**
 * A command that throws skips the save, so its half-done changes to the documents never reach the
 * disk. Commands must answer synchronously, since the answer is turned into JSON without waiting
 * for it.
 */
export const runKdocsDocuments: DocumentCommands = ({ args, folder }) => {
  const isHelp = args[0] === 'help';
  const command = commandOf(isHelp ? args.slice(1) : args);
  const run = commands[command];
  if (!run) throw new Error(`unknown command: ${command}`);
  // Answered before the parameters are parsed, because a request for help brings no JSON.
  if (isHelp) return `Usage: kdocs-cli ${command} --args <JSON> | --file <path>`;
  const [source, value = ''] = args.slice(2);
  const text = source === '--file' ? readFileSync(value, 'utf8') : value;
  const documents = readDocuments(folder, 'kdocs');
  const answer = run({ parameters: JSON.parse(text) as Parameters, folder, documents });
  saveDocuments(folder, 'kdocs', documents);
  return JSON.stringify(answer);
};
