/*
 * Reads the tools that a Sorvel site offers and turns them into entries the client can rely on.
 * The order is fixed: the site is greeted, its protocol version is put on the rpc, the
 * notification follows, and then the pages of tools are read. Each tool passes through one reader
 * that checks its name and schema and works out its hints anew. A fault in any step throws, so a
 * caller gets a whole catalog or none.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';
import { requireRecord, type SorvelRpc } from './jsonRpc.ts';
import { plainLine } from './texts.ts';
import { parseToolResult, readSorvelToolData } from './toolResults.ts';

export interface SorvelToolEntry {
  name: string;
  description: string;
  inputSchema: JsonObject;
  annotations: { readOnlyHint: boolean; destructiveHint: boolean; openWorldHint: true };
}

export interface SorvelCatalog {
  brand: string;
  tools: SorvelToolEntry[];
}

const MOST_TOOLS = 300;
const LARGEST_CATALOG = 4_193_280;
const LONGEST_CURSOR = 1_024;

/** A site's word that a tool only reads counts for these alone. */
const sorvelReadOnlyTools = new Set(
  `trial canvas_schema context account models prices voices templates skills personal_skills tools
  support projects project_export project_history assets pipeline storyboards project asset episode
  storyboard canvas canvas_search canvas_page canvas_node canvas_group canvas_status canvas_preview
  task compute_current clip_schema clip_task story_estimate story_job social_task human_workflows
  human_catalog human_current human_estimate human_jobs human_job human_profiles human_voices
  human_variants human_audio_assets`
    .split(/\s+/)
    .map((suffix) => `sorvel_${suffix}`),
);

/** The client fills these in itself, from what the user has chosen. */
const chosenByUser = ['gpu_sku_id', 'confirmed_hourly_price'];
const gpuTools = ['sorvel_human_run', 'sorvel_human_start'];

/**
 * Works on a copy, so the site's own schema stays as it was. A missing `properties` or `required`
 * stays missing, since spreading `false` adds nothing.
 */
function withoutChoices(schema: JsonObject): JsonObject {
  const { properties, required } = schema;
  return {
    ...schema,
    ...(isObject(properties) && {
      properties: Object.fromEntries(
        Object.entries(properties).filter(([name]) => !chosenByUser.includes(name)),
      ),
    }),
    ...(Array.isArray(required) && {
      required: required.filter((name) => !chosenByUser.includes(name)),
    }),
  };
}

function readEntry(tool: unknown): SorvelToolEntry | undefined {
  if (!isObject(tool) || !isObject(tool['inputSchema'])) return undefined;
  const { name, description, inputSchema } = tool;
  if (typeof name !== 'string' || !/^sorvel_[a-z\d_]{1,56}$/.test(name)) return undefined;
  if (inputSchema['type'] !== 'object') return undefined;
  const { readOnlyHint, destructiveHint } = isObject(tool['annotations'])
    ? tool['annotations']
    : {};
  // Both sides must agree: a listed name still counts as destructive when the site sends no
  // annotations, or a `readOnlyHint` that is truthy but not `true`.
  const isReadOnly = sorvelReadOnlyTools.has(name) && readOnlyHint === true && !destructiveHint;
  return {
    name,
    description: typeof description === 'string' ? plainLine(description, 1_000) : name,
    inputSchema: gpuTools.includes(name) ? withoutChoices(inputSchema) : inputSchema,
    annotations: {
      readOnlyHint: isReadOnly,
      destructiveHint: !isReadOnly,
      openWorldHint: true,
    },
  };
}

async function listTools(rpc: SorvelRpc): Promise<SorvelToolEntry[]> {
  const entries = new Map<string, SorvelToolEntry>();
  let cursor: unknown;
  do {
    const page = await rpc.request('tools/list', cursor === undefined ? {} : { cursor });
    const { tools, nextCursor } = page;
    // Since a page must hold at least one tool and no name may come twice, a site that repeats its
    // cursor cannot keep this loop running.
    if (!Array.isArray(tools) || tools.length === 0) throw new SorvelError('未返回可用工具。');
    for (const tool of tools) {
      const entry = readEntry(tool);
      // One unreadable entry, one duplicate or a 301st tool rejects the whole list. The size is
      // tested before adding, so exactly 300 pass.
      if (!entry || entries.has(entry.name) || entries.size === MOST_TOOLS) {
        throw new SorvelError('Sorvel工具清单无效。');
      }
      entries.set(entry.name, entry);
    }
    // A null cursor ends the loop as a missing one does; an empty string is neither and fails the
    // check below.
    cursor = nextCursor ?? undefined;
    const isCursor = typeof cursor === 'string' && cursor !== '' && cursor.length <= LONGEST_CURSOR;
    if (cursor !== undefined && !isCursor) throw new SorvelError('Sorvel目录分页异常。');
  } while (cursor !== undefined);
  return [...entries.values()];
}

/** Greets the site and reads what it offers; a key that it refuses fails here. */
export async function loadSorvelCatalog(rpc: SorvelRpc, site: string): Promise<SorvelCatalog> {
  const greeting = await rpc.request('initialize', {
    protocolVersion: '2025-06-18',
    capabilities: {},
    clientInfo: { name: 'orvane', version: '1.0.0' },
  });
  const { title } = requireRecord(greeting['serverInfo']);
  const version = greeting['protocolVersion'];
  if (typeof version !== 'string' || !/^20\d\d-\d\d-\d\d$/.test(version)) {
    throw new SorvelError('Sorvel MCP 协议版本无效。');
  }
  // This is the version the site answered, which may differ from the one asked for above, and it
  // is in place before anything more is sent.
  rpc.protocolVersion = version;
  const brand = typeof title === 'string' ? plainLine(title, 60).trim() : '';
  await rpc.notify('notifications/initialized');

  const tools = await listTools(rpc);
  const names = new Set(tools.map(({ name }) => name));
  const isWhole = names.has('sorvel_context') && names.has('sorvel_projects');
  // The limit is in UTF-8 bytes, where a Chinese character usually takes three, so the length of
  // the string would measure too little.
  if (!isWhole || Buffer.byteLength(JSON.stringify(tools)) > LARGEST_CATALOG) {
    throw new SorvelError('Sorvel工具清单不完整。');
  }
  // The data is not kept: the call is made so that an error in its result fails the loading.
  const context = await rpc.request('tools/call', { name: 'sorvel_context', arguments: {} });
  readSorvelToolData(parseToolResult(context));
  return { brand: brand || new URL(site).host, tools };
}
