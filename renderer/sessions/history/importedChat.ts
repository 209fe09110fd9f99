import { withoutHiddenInText } from '../../../shared/hiddenCharacters.ts';
import { keepAsWords } from '../../../shared/skillSections.ts';
import { anyMap, z } from '../../agent/records/zod.ts';
import {
  buildFileSection,
  type FileSectionPayload,
  parseFileSections,
  splitChoices,
  splitContextSection,
  VIDEO_SECTION,
} from '../../team/messageSections.ts';

/**
 * Somebody else may have written the file of a chat. The model reads all of it, so what a window
 * would leave out is put where the user can read it too.
 */

const part = z.looseObject({ type: z.string() });
type Part = z.infer<typeof part>;
const message = z.looseObject({
  role: z.string(),
  content: z.array(z.unknown()),
  metadata: anyMap.optional(),
});
const chat = z.looseObject({ conversation: z.array(message) });
const toolResult = z.looseObject({ value: z.looseObject({ content: z.array(anyMap) }) });

/** A remark in Markdown that no page shows. */
const REMARK = /^([ \t>]*)(?=\[[^\]\n]+\]:\s*\S+\s+["'(])/gm;

const asWords = (text: string): string => withoutHiddenInText(text).replace(REMARK, '$1\\');

/** What went along with a request becomes a file, which opens. */
function openRequest(stored: string): string {
  const { body, instructions } = splitChoices(stored);
  const files: FileSectionPayload[] = [];
  const typed = body.replace(VIDEO_SECTION, (section, name: string) => {
    files.push({ name: `${name}.txt`, text: withoutHiddenInText(section) });
    return '';
  });
  const attached = parseFileSections(typed);
  // The files are written anew: only these fields of them are shown.
  for (const { name, text, path } of attached.files) {
    files.push(text === undefined ? { name, path } : { name, text: withoutHiddenInText(text) });
  }
  for (const text of [instructions, splitContextSection(stored).context]) {
    if (text) files.push({ name: '随附说明.txt', text: withoutHiddenInText(text) });
  }
  const words = keepAsWords(asWords(attached.body));
  return [words, ...files.map(buildFileSection)].filter(Boolean).join('\n\n');
}

/** Windows take what follows such a mark for the rest of a tool call. */
const openAnswer = (text: string): string =>
  asWords(text).replaceAll('<|tool_call', '< |tool_call');

/** Opens also what a tool meant for the model alone, and the text of a document in a result. */
function openResult({ annotations, ...content }: Record<string, unknown>) {
  const audience = anyMap.safeParse(annotations).data?.['audience'];
  if (Array.isArray(audience) && !audience.includes('assistant'))
    return { ...content, annotations };
  const { type, text, resource } = content;
  if (type === 'resource') return { type: 'text', text: JSON.stringify(resource) };
  return typeof text === 'string' ? { ...content, text: withoutHiddenInText(text) } : content;
}

/** The extras for a provider are seen by nobody else; it needs to know the form of its thinking. */
function openPart({ extras, ...given }: Part): Part {
  const form = anyMap.safeParse(extras).data?.['form'];
  const opened = { ...given, ...(typeof form === 'string' && { extras: { form } }) };
  // Only the cloud itself names the page where credits are bought.
  if (given.type === 'systemNotification') return { ...opened, data: undefined };
  const { data: result } = toolResult.safeParse(given['toolResult']);
  if (!result) return opened;
  const content = result.value.content.map(openResult);
  return { ...opened, toolResult: { ...result, value: { ...result.value, content } } };
}

function openParts(role: string, content: readonly unknown[]): Part[] {
  const known = content.flatMap((value) => part.safeParse(value).data ?? []);
  const parts = known.map(openPart);
  const texts = parts.flatMap(({ type, text }) =>
    type === 'text' && typeof text === 'string' ? [text] : [],
  );
  if (texts.length === 0) return parts;
  // A window takes all texts of a message for one: what each leaves out could lie across two.
  const open = role === 'user' ? openRequest : openAnswer;
  const whole = { type: 'text', text: open(texts.join('')) };
  const at = role === 'user' ? 0 : parts.findIndex(({ type }) => type === 'text');
  return parts.filter(({ type }) => type !== 'text').toSpliced(at, 0, whole);
}

function readChat(text: string): z.infer<typeof chat> {
  try {
    return chat.parse(JSON.parse(text));
  } catch (error) {
    throw new Error('无法导入：内容不是导出的会话，或者已损坏。', { cause: error });
  }
}

/**
 * The text of a chat's file as the agent gets it. The chat works in a folder of its own: the one
 * that the file names is its writer's choice.
 */
export async function openImportedChat(
  text: string,
  createFolder: () => Promise<string>,
): Promise<string> {
  const data = readChat(text);
  const newIds = new Map(
    data.conversation.flatMap(({ id }, index) =>
      typeof id === 'string' ? [[id, `imported_${index}`]] : [],
    ),
  );
  const conversation = data.conversation.map(({ role, content, metadata, ...rest }, index) => ({
    ...rest,
    id: `imported_${index}`,
    role,
    content: openParts(role, content),
    metadata: {
      ...metadata,
      foreign: true,
      summaryUpTo: newIds.get(String(metadata?.['summaryUpTo'])),
      userVisible: metadata?.['agentVisible'] !== false || metadata['userVisible'],
    },
  }));
  return JSON.stringify({ ...data, conversation, working_dir: await createFolder() });
}
