/*
 * Builds the tool source through which the agent reaches the user's cloud library, enterprise
 * documents, a public search, attached videos and the film documents. `openKnowledge` makes one
 * bridge client for each opened source and hands it to `knowledgeTools`, which joins the tool
 * descriptions with the code that runs them. Requests to the bridge run under `withinLimit`, so
 * they end with the caller's signal or after a number of seconds. Their answers go to the model as
 * JSON text, except for a video, which gives a summary and perhaps a picture. The two drama tools
 * are answered in this process and need no bridge.
 */
import { z } from 'zod';
import { filmRoles } from '../../../shared/filmRoles.ts';
import { coreBridge } from '../../config/coreBridges.ts';
import { extensionName, extensionTimeout } from '../../config/records.ts';
import type { ExtensionRecord, JsonObject, ToolOutcome, ToolSource } from '../../contracts.ts';
import { askBridge, BridgeClient, withinLimit } from '../bridgeClient.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';
import { checkDrama, dramaCheckInput } from './dramaCheck.ts';
import { researchFilm } from './filmResearch.ts';

/**
 * A function and not a constant, so the setting is asked for at each use: once to decide whether
 * there are tools, once for the client, and again by each `search` call.
 */
export const knowledgeBridge = (): string => coreBridge('ORVANE_KNOWLEDGE_BRIDGE');

/** How long the core keeps a call open that waits for the user, or for a window that reads. */
const LONG_WORK_SECONDS = 280;

/**
 * Left out for the first page. The model copies the number from the answer before, so paging keeps
 * no state here.
 */
const listOffset = z.int().min(0).optional().describe('From next_offset');
const projectId = z.string().describe('From enterprise_knowledge_list');
const documentId = z.string().describe('From the list of the project');

/**
 * This description and the four account tools after it have no `run`. `knowledgeTools` adds one
 * that sends the input to the bridge under the tool's `name`, so renaming a tool here also changes
 * the request that the core receives.
 */
const libraryList = {
  name: 'library_list',
  description:
    "List the user's files in the cloud library (资料库 / 我的资料), the newest first. They are not on this computer.",
  input: z.object({
    query: z.string().max(240).optional().describe('Part of a file name'),
    offset: listOffset,
    limit: z.int().min(1).max(50).optional().describe('Default: 20'),
  }),
  readOnly: true,
};

/**
 * `limit` has two units: characters for text, slides or sheets for a summary. The schema can only
 * hold the larger bound of 16,000; the bound of 10 is told to the model in words.
 */
const libraryRead = {
  name: 'library_read',
  description:
    'Read a file of the cloud library: text, Word and Excel files as text; presentations and zip archives as a summary. When next_offset is a number, there is more.',
  input: z.object({
    file_id: z.string().describe('From library_list'),
    offset: listOffset,
    limit: z
      .int()
      .min(1)
      .max(16_000)
      .optional()
      .describe('Characters, default 8000; of a summary slides or sheets, at most 10'),
    reference: z
      .boolean()
      .optional()
      .describe(
        'Summarise structure, colours and fonts of a Word or Excel file, to make one like it',
      ),
    archive_entry: z.string().max(500).optional().describe('The file to read in a zip archive'),
  }),
  readOnly: true,
};

/**
 * One tool for two levels. Without `project_id` it gives the projects, whose ids lead to the
 * second call; with it, the documents, whose ids `enterpriseRead` and `enterpriseEdit` require.
 */
const enterpriseList = {
  name: 'enterprise_knowledge_list',
  description:
    "List the knowledge bases (projects) of the user's enterprises, or with `project_id` the documents of one.",
  input: z.object({
    query: z.string().max(200).optional().describe('Part of a name or title'),
    offset: listOffset,
    project_id: projectId.optional(),
  }),
  readOnly: true,
};

const enterpriseRead = {
  name: 'enterprise_knowledge_read',
  description: 'Read a document of an enterprise knowledge base whole. Name it as your source.',
  input: z.object({ project_id: projectId, document_id: documentId }),
  readOnly: true,
};

/**
 * `revision` ties the change to the state that was read, and `old_text` finds the place. It may
 * not be empty, as an empty passage would match everywhere, while an empty `new_text` is a
 * deletion. This object is also compared by identity in `knowledgeTools`, so a copy of it would
 * lose the longer wait.
 */
const enterpriseEdit = {
  name: 'enterprise_knowledge_edit',
  description:
    'Replace one passage of a document in an enterprise knowledge base. Read the document first. The user is shown the change and decides whether it is saved.',
  input: z.object({
    project_id: projectId,
    document_id: documentId,
    revision: z.string().describe('As enterprise_knowledge_read gave it'),
    old_text: z.string().min(1).max(24_000).describe('Must match exactly and occur only once'),
    new_text: z.string().max(24_000).describe('Empty to delete the passage'),
  }),
  readOnly: false,
};

const dramaResearch = ownTool({
  name: 'drama_research',
  description:
    'Search the film library (影视库): methods, examples and checklists for each step of making a short drama. Answers up to three documents whole.',
  input: z.object({
    role: z.enum(filmRoles).optional().describe('Its documents come first'),
    query: z.string().trim().min(1).max(500).describe('Your question, in the language of the user'),
  }),
  readOnly: true,
  onlySpeaks: true,
  async run({ role, query }) {
    // Imported at the first question and kept by the module cache, so starting the server does not
    // load the documents.
    const { default: documents } = await import('./filmDocuments.ts');
    return success(text(JSON.stringify({ hits: researchFilm(documents, query, role) })));
  },
});

const dramaCheck = ownTool({
  name: 'drama_check',
  description:
    'Check the storyboard or cut of a short drama for continuity (连戏), total length (时长) and readable subtitles (字幕). It looks at no video.',
  input: dramaCheckInput,
  readOnly: true,
  onlySpeaks: true,
  run: async (input) => success(text(JSON.stringify(checkDrama(input)))),
});

const videoAnswer = z.object({ summary: z.string(), sheet: z.string().nullish() });

// Every chat has tools of its own, which share these.
const searchInput = z.object({
  query: z.string().trim().min(1).max(500).describe('A few keywords'),
});
/**
 * The schema fills in no defaults: a field left out stays out of the request, and leaving out
 * `count` has a meaning of its own.
 */
const videoInput = z.object({
  id: z.string().length(36).describe('From the message'),
  mode: z
    .enum(['all', 'frames', 'speech', 'info'])
    .optional()
    .describe('Default: all. info: only length and size'),
  start: z.number().min(0).optional().describe('In seconds'),
  end: z.number().min(0).optional(),
  count: z
    .int()
    .min(1)
    .optional()
    .describe('Frames, evenly spread; else where something new is seen'),
});

/**
 * `limitSeconds` comes from the record and holds for the search and the account tools except the
 * edit. The edit and the video use `LONG_WORK_SECONDS` instead, whatever the record says.
 */
function knowledgeTools(bridge: BridgeClient, limitSeconds: number) {
  const answer = async (
    stopped: AbortSignal,
    seconds: number,
    ask: (signal: AbortSignal) => Promise<unknown>,
  ): Promise<ToolOutcome> =>
    success(text(JSON.stringify(await withinLimit(seconds, stopped, ask))));

  const search = ownTool({
    name: 'search',
    description:
      'Search the public Orvane knowledge centre: articles about the product, marketing and office work. Answers passages with title and source.',
    input: searchInput,
    readOnly: true,
    // Asks through `askBridge` and not through `bridge`, so the client's `renew` and `release`
    // have no part in this call.
    run: ({ query }, { signal }) =>
      answer(signal, limitSeconds, (stop) => askBridge(knowledgeBridge(), query, stop)),
  });

  const videoRead = ownTool<JsonObject>({
    name: 'video_read',
    description:
      'Look at a video that the user has attached (视频附件): frames in one picture with their times, and what is said. For a closer look give a time range.',
    input: videoInput,
    readOnly: true,
    async run(input, { signal }) {
      const ask = (stop: AbortSignal) => bridge.request('video_read', input, stop);
      // Parsed before use: an answer without a `summary` throws here and does not reach the model
      // half empty.
      const { summary, sheet } = videoAnswer.parse(
        await withinLimit(LONG_WORK_SECONDS, signal, ask),
      );
      // Takes what follows the first comma of a data URL: `data:image/jpeg;base64,AAAA` gives
      // `AAAA`, and base64 itself has no commas. A missing, null or empty sheet leaves nothing,
      // and the answer is the summary alone.
      const data = sheet?.split(',')[1];
      if (!data) return success(text(summary));
      return success(text(summary), {
        type: 'content',
        content: { type: 'image', data, mimeType: 'image/jpeg' },
      });
    },
  });

  const accountTools = [libraryList, libraryRead, enterpriseList, enterpriseRead, enterpriseEdit];
  return [
    search,
    dramaResearch,
    dramaCheck,
    videoRead,
    ...accountTools.map((tool) =>
      ownTool<JsonObject>({
        ...tool,
        // The core shows the whole edit in a question of its own.
        inspect: async () => ({ asksItself: tool === enterpriseEdit }),
        run: (input, { signal }) => {
          // The edit waits until the user has decided, which may take far longer than a normal
          // request.
          const seconds = tool === enterpriseEdit ? LONG_WORK_SECONDS : limitSeconds;
          return answer(signal, seconds, (stop) => bridge.request(tool.name, input, stop));
        },
      }),
    ),
  ];
}

/** The user's cloud library, the enterprises' knowledge and the public one, which the core asks. */
export function openKnowledge(record: ExtensionRecord): ToolSource {
  const name = extensionName(record);
  // Without a bridge the extension still loads under its name but offers nothing, not even the
  // drama tools, which would not need one.
  if (!knowledgeBridge()) return ownToolSource(name, []);
  const bridge = new BridgeClient(knowledgeBridge());
  const release = () => bridge.release();
  const begin = () => bridge.renew();
  const tools = knowledgeTools(bridge, extensionTimeout(record));
  // The spread comes first so that these handlers replace any of the same name. Resting and
  // closing do the same; `begin` renews the client that a rest has released.
  return { ...ownToolSource(name, tools), begin, rest: release, close: release };
}
