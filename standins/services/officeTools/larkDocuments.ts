/** What the Lark tool does with documents, in the words and flags of its command line. */
import { readFileSync, writeFileSync } from 'node:fs';
import type { DocumentCommands } from './contract.ts';
import {
  type Block,
  keepPicture,
  newId,
  readDocuments,
  saveDocuments,
  type StoredDocument,
  textBlock,
} from './storedDocuments.ts';

/**
 * A flag given without a value still gets an entry, so whether it was given is tested by comparing
 * with `undefined`.
 */
type Flags = Record<string, string>;

interface LarkCall {
  flags: Flags;
  folder: string;
  documents: StoredDocument[];
}

/**
 * `flags` lists the permitted names, separated by single spaces. The help text and the check for
 * unknown flags both read it, so a flag that `run` begins to use must be added here too.
 */
interface LarkCommand {
  flags: string;
  run: (call: LarkCall) => unknown;
}

/** Takes `--name=value` and `--name value`, as the real tool does. */
function readArguments(args: readonly string[]): { command: string; flags: Flags } {
  // The command is all that stands before the first flag: `docs +fetch --doc docxPlan` gives `docs
  // +fetch`.
  const first = args.findIndex((word) => word.startsWith('--'));
  const words = first < 0 ? args : args.slice(0, first);
  const flags: Flags = {};
  // `slice` makes a copy, so the loop can take words off it without changing the caller's
  // arguments.
  const rest = args.slice(words.length);
  while (rest.length > 0) {
    // The `s` flag lets a value run over several lines. Without `=` the value is undefined, and
    // the next word is taken unless it starts with `--`: in `--yes --type docx`, `yes` takes
    // nothing and `type` takes `docx`. A flag given twice keeps its last value.
    const [, name = '', value] = /^--([\w-]+)(?:=(.*))?$/s.exec(rest.shift() ?? '') ?? [];
    const isSeparate = value === undefined && rest[0] !== undefined && !rest[0].startsWith('--');
    flags[name] = value ?? (isSeparate ? (rest.shift() ?? '') : '');
  }
  return { command: words.join(' '), flags };
}

/**
 * `--doc` may be an identifier or an address that ends in one, as only the part behind the last
 * slash is compared.
 */
function findDocument({ documents, flags }: LarkCall): StoredDocument {
  const id = (flags['doc'] ?? '').split('/').at(-1);
  const found = documents.find((document) => document.id === id);
  if (!found) throw new Error('document not found');
  return found;
}

/**
 * Moves one block: `src-block-ids` is compared whole with a single identifier. Both blocks are
 * looked up before anything is removed, so an error leaves the list as it was.
 */
function moveBehind(blocks: Block[], { 'block-id': anchor, 'src-block-ids': id }: Flags): void {
  const from = blocks.findIndex((block) => block.id === id);
  if (from < 0 || !blocks.some((block) => block.id === anchor)) throw new Error('block not found');
  const moved = blocks.splice(from, 1);
  // The anchor is searched again because the removal may have shifted it. Moving a behind b in a,
  // b, c leaves b, c with b at 0, so a goes to 1 and the result is b, a, c. The old place of b
  // would give b, c, a.
  blocks.splice(blocks.findIndex((block) => block.id === anchor) + 1, 0, ...moved);
}

/**
 * With identifiers, each block shows the `id` that `block_move_after` needs. Without them, a
 * picture is only a placeholder.
 */
const drawBlock = ({ id, text, picture }: Block, withIds: boolean) =>
  withIds ? `<${picture ? 'img' : 'p'} id="${id}">${text ?? ''}` : (text ?? '![图片]()');

const commands: Record<string, LarkCommand> = {
  'docs +fetch': {
    flags: 'as detail doc doc-format format lang',
    // The result is a string, which `runLarkDocuments` prints as it is and not as JSON.
    run: (call) =>
      findDocument(call)
        .blocks.map((block) => drawBlock(block, call.flags['detail'] === 'with-ids'))
        .join('\n'),
  },
  'docs +search': {
    flags: 'as query format',
    run: ({ documents, flags }) => ({
      items: documents
        .filter(({ title }) => title.includes(flags['query'] ?? ''))
        .map(({ id, title }) => ({ title, url: `https://orvane.feishu.cn/docx/${id}` })),
    }),
  },
  'docs +create': {
    flags: 'as content doc-format title',
    run: ({ documents, flags }) => {
      const id = newId('docx');
      const blocks = [textBlock((flags['content'] ?? '').trim())];
      documents.push({ id, title: flags['title'] ?? '', blocks });
      return { document_id: id, url: `https://orvane.feishu.cn/docx/${id}` };
    },
  },
  'docs +update': {
    flags: 'as block-id command content doc doc-format src-block-ids',
    run: (call) => {
      const { blocks } = findDocument(call);
      const { command, content = '' } = call.flags;
      if (command === 'append') blocks.push(textBlock(content.trim()));
      else if (command === 'block_move_after') moveBehind(blocks, call.flags);
      else throw new Error(`unsupported command: ${command}`);
      return { ok: true };
    },
  },
  'docs +media-insert': {
    flags: 'align as caption doc file type width',
    run: (call) => {
      const { blocks } = findDocument(call);
      // The picture is copied into the tool's folder, so the block does not depend on the caller's
      // file afterwards. `align`, `caption` and `width` are accepted but have no effect.
      const picture = keepPicture(call.folder, readFileSync(call.flags['file'] ?? ''));
      const block = { id: newId('blk'), picture };
      blocks.push(block);
      return { data: { block_id: block.id } };
    },
  },
  'drive +delete': {
    flags: 'as file-token format type yes',
    run: ({ documents, flags }) => {
      // Checked first, so nothing is deleted without it. Only its presence counts, since `--yes`
      // carries no value.
      if (flags['yes'] === undefined) throw new Error('confirmation required: pass --yes');
      const at = documents.findIndex(({ id }) => id === flags['file-token']);
      if (at < 0) throw new Error('file not found');
      documents.splice(at, 1);
      return { deleted: true };
    },
  },
  'drive +list-comments': {
    flags: 'as file-token type page-size',
    run: () => ({ items: [] }),
  },
  'minutes +download': {
    flags: 'as format minute-tokens output',
    // Writes straight to disk, where a relative `output` starts from the directory in which the
    // tool was started.
    run: ({ flags }) => {
      writeFileSync(flags['output'] ?? '会议录音.txt', '（演示录音）');
      return { saved: 1 };
    },
  },
};

const describe = (command: string, flags: string) =>
  [
    `Usage: lark-cli ${command} [flags]`,
    '',
    'Flags:',
    ...flags.split(' ').map((flag) => `      --${flag} string`),
    '  -h, --help   help for this command',
  ].join('\n');

/**
 * The order matters: help is answered before the check of flags, because no command lists `help`,
 * and unknown flags are refused before `run` can change anything. An error in `run` skips the
 * save.
 */
export const runLarkDocuments: DocumentCommands = ({ args, folder }) => {
  const { command, flags } = readArguments(args);
  const known = commands[command];
  if (!known) throw new Error(`unknown command: ${command}`);
  if (flags['help'] !== undefined) return describe(command, known.flags);
  const strange = Object.keys(flags).find((flag) => !known.flags.split(' ').includes(flag));
  if (strange !== undefined) throw new Error(`unknown flag: --${strange}`);
  const documents = readDocuments(folder, 'feishu');
  const answer = known.run({ flags, folder, documents });
  saveDocuments(folder, 'feishu', documents);
  return typeof answer === 'string' ? answer : JSON.stringify(answer);
};
