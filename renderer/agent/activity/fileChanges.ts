import { redactPath } from '../../../shared/secretPatterns.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { type FileChange, lineDiff, splitLines } from './lineDiff.ts';
import { getToolRequests, getToolResponses } from '../message.ts';
import type { JsonObject, Message, ToolResponsePart } from '../message.ts';
import { baseName, mimeTypeForPath, pathKey, sanitizeOutputPath } from '../paths.ts';
import { getToolCallStatus, toolShortName } from './toolActivity.ts';

const NO_ARGUMENTS: JsonObject = {};
const PATCH_LIMIT = 1_000_000;
const OUTPUT_FILE_LIMIT = 40;

const DELETES = new Set(['delete', 'delete_file', 'remove_file']);
const WRITES = new Set(['write', 'write_file', 'create', 'create_file']);
const EDITS = new Set(['edit', 'edit_file', 'update_file', 'str_replace', 'insert', 'replace']);
const SCREENSHOTS = new Set([
  'browser_take_screenshot',
  'take_screenshot',
  'screenshot',
  'desktop_screenshot',
]);

/** The names that tools give to one argument; the first one present holds it. */
const ARGUMENTS = {
  path: ['path', 'file_path', 'filePath'],
  content: ['content', 'file_text', 'text'],
  before: ['before', 'old_str', 'old_string', 'oldText', 'oldString'],
  after: ['after', 'new_str', 'new_string', 'newText', 'newString'],
  patch: ['patch', 'input', 'patchText', 'patch_text'],
  screenshot: ['filename', 'fileName', 'path', 'file_path'],
} as const;

function readArgument(args: JsonObject, meaning: keyof typeof ARGUMENTS): unknown {
  const name = ARGUMENTS[meaning].find((key) => args[key] !== undefined && args[key] !== null);
  return name && args[name];
}

function operationOf(toolName: string, args: JsonObject): string {
  const name = toolShortName(toolName).toLowerCase();
  return name === 'text_editor' && typeof args['command'] === 'string' ? args['command'] : name;
}

/** Some results are meant for the model only. */
export function isUserAudience(item: object): boolean {
  const annotations = 'annotations' in item && isObject(item.annotations) && item.annotations;
  const audience = annotations && annotations['audience'];
  return !Array.isArray(audience) || audience.includes('user');
}

interface KnownChanges {
  readonly toolName: string;
  readonly args: JsonObject;
  readonly changes: readonly FileChange[];
}

/** Screens ask again each time they draw; a response never changes. */
const knownChanges = new WeakMap<ToolResponsePart, KnownChanges>();

export function fileChangesFromToolCall(
  toolName: string,
  args: JsonObject,
  response: ToolResponsePart | undefined,
): readonly FileChange[] {
  if (!response || getToolCallStatus(response, false) !== 'success') return [];
  const known = knownChanges.get(response);
  if (known?.toolName === toolName && known.args === args) return known.changes;
  const changes = findFileChanges(toolName, args, response);
  knownChanges.set(response, { toolName, args, changes });
  return changes;
}

function findFileChanges(
  toolName: string,
  args: JsonObject,
  response: ToolResponsePart,
): FileChange[] {
  if (args['dryRun'] === true || args['dry_run'] === true || args['preview'] === true) return [];
  const operation = operationOf(toolName, args);
  const isDelete = DELETES.has(operation);
  const diffs = response.metadata?.content?.filter(
    (entry): entry is JsonObject => isObject(entry) && entry['type'] === 'diff',
  );
  if (diffs?.length) return diffContentChanges(diffs, isDelete);
  // Files that are no text, such as documents.
  const listed = response.toolResult.value?._meta?.['fileChanges'];
  if (Array.isArray(listed)) return listed.flatMap(toListedChange);
  if (operation === 'apply_patch') return parseApplyPatch(readArgument(args, 'patch'));
  const path = readArgument(args, 'path');
  if (typeof path !== 'string' || !path) return [];
  if (isDelete) return [{ kind: 'delete', path }];
  if (WRITES.has(operation)) return [describeWrite(operation, path, args, response)];
  return EDITS.has(operation) ? [describeEdit(path, args)] : [];
}

function describeWrite(
  operation: string,
  path: string,
  args: JsonObject,
  response: ToolResponsePart,
): FileChange {
  const lines = readCreatedLines(path, response);
  const isNew = operation === 'create' || operation === 'create_file' || lines !== undefined;
  if (!isNew) return { kind: 'edit', path };
  const content = readArgument(args, 'content');
  const created: FileChange = { kind: 'create', path };
  const change = typeof content === 'string' ? lineDiff(created, '', content) : created;
  // The tool wrote something else than it was given.
  return lines === undefined || lines === change.added
    ? change
    : { ...created, added: lines, removed: 0 };
}

/** The number of lines in the result's "Created <path> (<n> lines)". */
function readCreatedLines(path: string, response: ToolResponsePart): number | undefined {
  const start = `Created ${path} `;
  for (const item of response.toolResult.value?.content ?? []) {
    if (item.type !== 'text' || !item.text.startsWith(start) || !isUserAudience(item)) continue;
    const lines = /^\((\d+) lines\)$/.exec(item.text.slice(start.length).trim())?.[1];
    return lines === undefined ? undefined : Number(lines);
  }
  return undefined;
}

function describeEdit(path: string, args: JsonObject): FileChange {
  const change: FileChange = { kind: 'edit', path };
  const before = readArgument(args, 'before');
  const after = readArgument(args, 'after');
  // How often the text was replaced is not known.
  if (args['replace_all'] || args['replaceAll']) return change;
  if (typeof before !== 'string' || typeof after !== 'string') return change;
  return lineDiff(change, before, after);
}

const CHANGE_KINDS: ReadonlyMap<unknown, FileChange['kind']> = new Map([
  ['add', 'create'],
  ['delete', 'delete'],
  ['modify', 'edit'],
]);

/** The changes that a tool reported itself, with the whole texts or as a list of files. */
function diffContentChanges(entries: readonly JsonObject[], isDelete: boolean): FileChange[] {
  return entries.filter(isUserAudience).flatMap((entry) => {
    const { changes, path, oldText, newText } = entry;
    if (Array.isArray(changes)) return changes.flatMap(toListedChange);
    if (typeof path !== 'string' || !path) return [];
    if (isDelete || newText === null) {
      const change: FileChange = { kind: 'delete', path };
      return [typeof oldText === 'string' ? lineDiff(change, oldText, '') : change];
    }
    const isNew = oldText === undefined || oldText === null;
    if (typeof newText !== 'string' || !(isNew || typeof oldText === 'string')) return [];
    return [lineDiff({ kind: isNew ? 'create' : 'edit', path }, isNew ? '' : oldText, newText)];
  });
}

function toListedChange(change: unknown): FileChange[] {
  if (!isObject(change) || !isUserAudience(change)) return [];
  const kind = CHANGE_KINDS.get(change['operation']);
  const path = change['path'];
  return kind && typeof path === 'string' ? [{ kind, path }] : [];
}

function parseApplyPatch(patch: unknown): FileChange[] {
  if (typeof patch !== 'string' || patch.length > PATCH_LIMIT) return [];
  return patch
    .replaceAll('\r\n', '\n')
    .split(/^(?=\*\*\* (?:Add|Update|Delete) File: )/m)
    .flatMap((piece): FileChange[] => {
      const [first = '', ...rest] = splitLines(piece);
      const [, action, path] = /^\*\*\* (Add|Update|Delete) File: (.+)$/.exec(first) ?? [];
      if (!path) return [];
      if (action === 'Delete') return [{ kind: 'delete', path }];
      const body = rest.filter((line) => !line.startsWith('*** '));
      const added = body.filter((line) => line.startsWith('+')).length;
      const removed = body.filter((line) => line.startsWith('-')).length;
      const isNew = action === 'Add';
      const counts = (isNew || added || removed) && { added, removed, diff: body.join('\n') };
      return [{ kind: isNew ? 'create' : 'edit', path, ...counts }];
    });
}

export function screenshotPathFromToolCall(toolName: string, args: JsonObject): string {
  if (!SCREENSHOTS.has(operationOf(toolName, args))) return '';
  const file = readArgument(args, 'screenshot');
  const path = typeof file === 'string' ? sanitizeOutputPath(file) : '';
  return mimeTypeForPath(path)?.startsWith('image/') ? path : '';
}

/** Files in the order of their first change, found by key and by name. */
class OutputFiles {
  readonly #root: string;
  readonly #paths = new Map<string, string>();
  readonly #keysByName = new Map<string, Set<string>>();
  readonly #deleted = new Set<string>();

  constructor(root: string) {
    this.#root = root;
  }

  /** A bare name stands for the one file of that name. */
  find(path: string): string | undefined {
    const [known, ...others] = this.#keysByName.get(path.toLowerCase()) ?? [];
    const isName = known !== undefined && others.length === 0;
    return this.#paths.get(isName ? known : pathKey(this.#root, path));
  }

  get entries(): [key: string, path: string][] {
    return [...this.#paths];
  }

  add(path: string): void {
    if (path) this.#set(pathKey(this.#root, path), path);
  }

  delete(path: string): void {
    const key = pathKey(this.#root, path);
    const known = this.#paths.get(key);
    if (known !== undefined) this.#keysByName.get(baseName(known).toLowerCase())?.delete(key);
    this.#paths.delete(key);
    this.#deleted.add(key);
  }

  /** The key of the file that an answer names. */
  mention(text: string): string | undefined {
    const path = sanitizeOutputPath(text);
    const key = pathKey(this.#root, path);
    if (!path || this.#deleted.has(key)) return undefined;
    const [known, ...others] = this.#keysByName.get(path.toLowerCase()) ?? [];
    if (known !== undefined && others.length === 0) return known;
    this.#set(key, path);
    return key;
  }

  #set(key: string, path: string): void {
    this.#paths.set(key, path);
    this.#deleted.delete(key);
    const name = baseName(path).toLowerCase();
    const keys = this.#keysByName.get(name) ?? new Set();
    this.#keysByName.set(name, keys.add(key));
  }
}

// The lengths are bounded: a text full of opening marks would take very long to read.
const LINK = /\[[^[\]\n]*\]\((?:<([^>\n]{0,1024})>|((?:[^()\n]|\([^()\n]{0,99}\)){0,1024}))\)/g;
const QUOTED = /[`“「《]([^`“”「」《》\n]+)[`”」》]/g;
const NAMED =
  /(?:保存为|保存至|保存到|保存在|已生成|已写入|交付文件|文档路径|文件名|输出文件)[：:\s*]*([^，。；\n`*]{1,255}?\.[a-z0-9]{2,8})(?=$|[。*，；\s])/gi;

export interface Deliverable {
  readonly path: string;
  /** The answer only names it: it need not be a product, nor a file at all. */
  readonly isOnlyNamed: boolean;
}

/**
 * The files an answer delivers: first those it links to, then the ones its tools wrote and those it
 * names otherwise. None has a name that would have to be masked.
 */
export function detectDeliverables(
  messages: readonly Message[],
  answer: string,
  root: string,
  excluded: ReadonlySet<string> = new Set(),
): Deliverable[] {
  const files = collectWrittenFiles(messages, root);
  const written = new Set(files.entries.map(([key]) => key));
  const linked = new Set<string>();
  const text = answer.replace(LINK, (_link, bracketed?: string, plain?: string) => {
    const key = files.mention(bracketed ?? plain ?? '');
    if (key !== undefined) linked.add(key);
    return ' ';
  });
  for (const pattern of [QUOTED, NAMED]) {
    for (const [, name = ''] of text.matchAll(pattern)) files.mention(name);
  }
  const offered = new Map(
    files.entries
      .filter(([key, path]) => !excluded.has(key) && redactPath(path) === path)
      .map(([key, path]) => {
        return [key, { path, isOnlyNamed: !written.has(key) && !linked.has(key) }] as const;
      }),
  );
  const first = [...linked].flatMap((key) => offered.get(key) ?? []).slice(0, OUTPUT_FILE_LIMIT);
  const others = [...offered].filter(([key]) => !linked.has(key)).map(([, file]) => file);
  const free = OUTPUT_FILE_LIMIT - first.length;
  return free > 0 ? [...first, ...others.slice(-free)] : first;
}

const knownFiles = new WeakMap<readonly Message[], OutputFiles>();

/** The file that some of the messages wrote under this path, or under this name alone. */
export function findWrittenFile(
  messages: readonly Message[],
  root: string,
  path: string,
): string | undefined {
  let files = knownFiles.get(messages);
  if (!files) knownFiles.set(messages, (files = collectWrittenFiles(messages, root)));
  return files.find(path);
}

function collectWrittenFiles(messages: readonly Message[], root: string): OutputFiles {
  const responses = new Map(
    messages.flatMap(getToolResponses).map((response) => [response.id, response] as const),
  );
  const files = new OutputFiles(root);
  for (const { id, toolCall } of messages.flatMap(getToolRequests)) {
    const call = toolCall.status === 'success' ? toolCall.value : toolCall;
    const { name, arguments: args = NO_ARGUMENTS } = call;
    if (!name) continue;
    const response = responses.get(id);
    if (response && getToolCallStatus(response, false) === 'success') {
      files.add(screenshotPathFromToolCall(name, args));
    }
    for (const change of fileChangesFromToolCall(name, args, response)) {
      const path = sanitizeOutputPath(change.path);
      if (path && change.kind === 'delete') files.delete(path);
      else files.add(path);
    }
  }
  return files;
}
