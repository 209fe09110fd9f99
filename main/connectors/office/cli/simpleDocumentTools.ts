/** The four things that most work on documents needs, without a command's many parameters. */
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import type { CliConnectorId } from './cliConnector.ts';
import { assertPlainValue, checkDocument, checkText, kdocsDocument } from './parameterChecks.ts';

/**
 * One entry serves two callers: simpleDocumentTools publishes it as a schema, and findSimpleTool
 * hands it whole to the runner. The runner compares write with the requested method before it
 * calls args, so a wrong flag here makes the tool unreachable by its proper method.
 */
interface SimpleTool {
  description: string;
  write: boolean;
  required: readonly string[];
  /**
   * These names join the schema's properties but not its required list; an entry without them
   * counts as having none.
   */
  optional?: readonly string[];
  /** The program's command line; it checks the parameters on the way. */
  args: (parameters: JsonObject) => string[];
}

/**
 * The key is the name under which the tool is both published and looked up.
 */
type SimpleTools = Record<string, SimpleTool>;

/** These go out as they are, so none may stand for a file in the folder that holds the login. */
function checkLarkText(name: string, value: unknown, limit: number): string {
  const text = checkText(name, value, limit);
  assertPlainValue(text);
  return text;
}

/** The line break keeps the program from taking a first "@" for the name of a file. */
const larkContent = (markdown: unknown) => `--content=\n${checkText('markdown', markdown, 8_000)}`;

/**
 * Every element reaches the program as an argument of its own, and every Feishu command built here
 * runs with the user's identity.
 */
const larkDocs = (verb: string, ...flags: string[]) => ['docs', verb, '--as', 'user', ...flags];
const larkDocument = (document: unknown) => `--doc=${checkDocument('feishu', document)}`;

/**
 * Values from the caller are joined to their flag with "=", so a title such as "-x" becomes
 * "--title=-x" and cannot pass for another flag.
 */
const larkTools: SimpleTools = {
  read_document: {
    description: '读取飞书云文档正文。',
    write: false,
    required: ['document'],
    args: ({ document }) => larkDocs('+fetch', larkDocument(document), '--doc-format', 'markdown'),
  },
  search_documents: {
    description: '按关键词搜索飞书文档。',
    write: false,
    required: ['keyword'],
    args: ({ keyword }) => {
      const query = checkLarkText('keyword', keyword, 200);
      return larkDocs('+search', `--query=${query}`, '--format', 'json');
    },
  },
  create_document: {
    description: '在用户的飞书云空间创建 Markdown 图文。',
    write: true,
    required: ['title', 'markdown'],
    args: ({ title, markdown }) => {
      const name = checkLarkText('title', title, 100);
      const content = larkContent(markdown);
      return larkDocs('+create', `--title=${name}`, '--doc-format', 'markdown', content);
    },
  },
  append_document: {
    description: '追加 Markdown 到飞书云文档末尾。',
    write: true,
    required: ['document', 'markdown'],
    // With a checked document d and the text "Hi", the order is: docs +update --as user --doc=d
    // --command append --doc-format markdown, then --content= with a line break and "Hi".
    args: ({ document, markdown }) => {
      const change = ['--command', 'append', '--doc-format', 'markdown', larkContent(markdown)];
      return larkDocs('+update', larkDocument(document), ...change);
    },
  },
};

/**
 * All parameters travel as one JSON text in a single argument, so quotes and line breaks in a
 * document's text are escaped.
 */
const kdocsCall = (method: string, args: JsonObject) => {
  return ['call', method, '--args', JSON.stringify(args)];
};
/**
 * Creating and appending share this limit; Feishu's counterpart passes 8,000.
 */
const kdocsMarkdown = (markdown: unknown) => checkText('markdown', markdown, 12_000);

const kdocsTools: SimpleTools = {
  read_document: {
    description: '读取金山文档正文。若结果为 pending，可带 task_id 再查。',
    write: false,
    required: ['document'],
    optional: ['task_id'],
    // Spreading false adds nothing, so without a task_id the field is absent. Only undefined
    // counts as absent: null or an empty text still goes to checkText.
    args: ({ document, task_id: task }) =>
      kdocsCall('drive.read_file', {
        ...kdocsDocument(checkDocument('kdocs', document)),
        ...(task !== undefined && { task_id: checkText('task_id', task, 200) }),
      }),
  },
  search_documents: {
    description: '按关键词搜索金山文档。',
    write: false,
    required: ['keyword'],
    args: ({ keyword }) =>
      kdocsCall('drive.search_files', {
        keyword: checkText('keyword', keyword, 200),
        type: 'all',
        page_size: 20,
      }),
  },
  create_document: {
    description: '创建一篇金山智能文档。',
    write: true,
    required: ['title', 'markdown'],
    // The extension "otl" matches append_document, which works through otl.insert_content.
    args: ({ title, markdown }) =>
      kdocsCall('drive.create_file_with_content', {
        name: checkText('title', title, 100),
        content: kdocsMarkdown(markdown),
        file_extension: 'otl',
      }),
  },
  append_document: {
    description: '追加 Markdown 到已有金山智能文档（.otl）末尾。',
    write: true,
    required: ['document', 'markdown'],
    // The document's fields are spread first, so none of them can replace content, format or mode.
    args: ({ document, markdown }) =>
      kdocsCall('otl.insert_content', {
        ...kdocsDocument(checkDocument('kdocs', document)),
        content: kdocsMarkdown(markdown),
        format: 'markdown',
        mode: 'append',
      }),
  },
};

/**
 * A new connector id does not compile until it has a table here.
 */
const tools: Record<CliConnectorId, SimpleTools> = { feishu: larkTools, kdocs: kdocsTools };

/**
 * Looks at own keys alone; otherwise a name like "toString" would find an inherited function. The
 * runner refuses an undefined result for reads and writes alike.
 */
export const findSimpleTool = (connector: CliConnectorId, name: string): SimpleTool | undefined =>
  Object.hasOwn(tools[connector], name) ? tools[connector][name] : undefined;

/**
 * Leaves args out and declares every parameter as a string. For read_document of kdocs the
 * properties are document and task_id, while required holds document alone.
 */
export const simpleDocumentTools = (connector: CliConnectorId): OfficeTool[] =>
  Object.entries(tools[connector]).map(
    ([name, { description, write, required, optional = [] }]) => ({
      name,
      description,
      write,
      inputSchema: {
        type: 'object',
        properties: Object.fromEntries(
          [...required, ...optional].map((property) => [property, { type: 'string' }]),
        ),
        required,
        additionalProperties: false,
      },
    }),
  );
