import { createContext, use, useMemo, useState } from 'react';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { loadSkillInstruction, skillInstruction } from '../../../shared/skillSections.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { SourceRecord } from '../../agent/records/sources.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { lookupSkillDisplay } from '../../shell/config/extensionNames.ts';
import { getDefaultWorkingDir } from '../../shell/config/workingDir.ts';
import type { ComposerSelection } from '../sending/selections.ts';
import {
  cloudCatalogReference,
  fetchMarketPromptSkill,
  marketSkillSelection,
} from './catalogInstructions.ts';
import { type PromptSkill, type PromptSkillStore, usePromptSkills } from './promptSkills.ts';

/** Whether the maker's cloud answers in the chat around; it knows the texts of the market. */
export const cloudSessionContext = createContext(false);

export interface SkillItem {
  /** The origin, a colon and the name. */
  readonly id: string;
  readonly name: string;
  readonly title: string;
  readonly description: string;
  readonly origin: '本机' | '内置' | '全局' | '项目' | '技能市场';
  /** What the message gets. */
  readonly instruction: string;
  /** What the message gets for an agent without tools, when that differs. */
  readonly askInstruction?: string;
  /** False for one whose text is missing, or too long to go along. */
  readonly selectable: boolean;
  /** The text must be fetched with `resolve` first. */
  readonly deferred: boolean;
}

type Draft = Omit<SkillItem, 'id' | 'selectable' | 'deferred'> & { readonly deferred?: boolean };

/** Without tools the agent cannot load a skill, so that its text goes along: up to this length. */
const LONGEST_INLINE_CONTENT = 3_000;
const LONGEST_INLINE_INSTRUCTION = 4_000;

const listing = new Map<string, Promise<readonly SourceRecord[]>>();
const byName = new Intl.Collator(undefined, { sensitivity: 'base' });

async function requestSkillSources(projectDir: string): Promise<readonly SourceRecord[]> {
  const { nimbrel } = await getAcpClient();
  const answers = await Promise.all(
    (['skill', 'builtinSkill'] as const).map((type) =>
      nimbrel.sourcesList_unstable({ type, projectDir }),
    ),
  );
  return answers
    .flatMap(({ sources }) => sources)
    .sort((a, b) => byName.compare(a.name, b.name) || a.path.localeCompare(b.path));
}

/** The agent's skills for a project. Calls for one folder share the request that is under way. */
export function listSkillSources(projectDir: string): Promise<readonly SourceRecord[]> {
  const running = listing.get(projectDir);
  if (running) return running;
  const request = requestSkillSources(projectDir).finally(() => listing.delete(projectDir));
  listing.set(projectDir, request);
  return request;
}

const fromLocalSkill = ({ name, instructions }: PromptSkill): Draft => ({
  name,
  title: name,
  description: '本机提示技能',
  origin: '本机',
  instruction: skillInstruction(name, instructions),
});

function fromSource(source: SourceRecord, inline: boolean): Draft {
  const { name, type, global } = source;
  const isBuiltin = type === 'builtinSkill';
  const { title, description } = (isBuiltin && lookupSkillDisplay(name)) || {
    title: name,
    description: source.description,
  };
  const content = source.content.trim();
  const isShort = content !== '' && content.length <= LONGEST_INLINE_CONTENT;
  const inlineText = isShort ? skillInstruction(title, content) : '';
  return {
    name,
    title,
    description,
    origin: isBuiltin ? '内置' : global ? '全局' : '项目',
    instruction: inline ? inlineText : loadSkillInstruction(name),
    askInstruction: inlineText,
  };
}

function fromMarket(entry: SkillCatalogEntry, isCloud: boolean): Draft[] {
  if (entry.kind !== 'prompt') return [];
  const { id, title, description, revision, instructions } = entry;
  const text =
    isCloud && revision ? cloudCatalogReference('技能', id, revision) : instructions.trim();
  return [
    {
      name: id,
      title,
      description,
      origin: '技能市场',
      instruction: skillInstruction(title, text),
      deferred: !text,
    },
  ];
}

const fitsInline = (instruction: string) => instruction.length <= LONGEST_INLINE_INSTRUCTION;

function toItem(draft: Draft, inline: boolean): SkillItem {
  const { origin, name, instruction, deferred = false } = draft;
  const selectable = instruction !== '' && (!inline || fitsInline(instruction));
  return { ...draft, id: `${origin}:${name}`, deferred, selectable };
}

/** `query` is in lower case, without blanks around it. */
export function matchesSkillQuery(
  { title, name, description }: Pick<SkillItem, 'title' | 'name' | 'description'>,
  query: string,
): boolean {
  return `${title} ${name} ${description}`.toLowerCase().includes(query);
}

/** What the composer keeps of an item or of the selection that was fetched for it. */
export const toSelection = ({
  id,
  title,
  instruction,
  askInstruction,
}: ComposerSelection): ComposerSelection => ({ id, title, instruction, askInstruction });

interface SkillSourceOptions {
  /** The lists are read each time this becomes true. */
  readonly active?: boolean;
  readonly workingDir?: string | undefined;
  /** The agent has no tools: the texts themselves go into the message. */
  readonly inline?: boolean;
}

export interface SkillSources {
  readonly items: readonly SkillItem[];
  readonly local: PromptSkillStore;
  readonly pending: boolean;
  /** The skills of the agent are still on their way; those of the market may take longer. */
  readonly isAgentPending: boolean;
  readonly error: string;
  /** Fetches the text of a deferred item; without success nothing, and `error` tells why. */
  readonly resolve: (item: SkillItem) => Promise<ComposerSelection | undefined>;
}

interface Wanted {
  readonly directory: string;
}

const loadSources = async (wanted: Wanted | undefined) =>
  wanted ? listSkillSources(wanted.directory) : [];
const loadMarket = async (wanted: Wanted | undefined) =>
  wanted ? desktopBridge.orvaneGetSkillCatalog() : [];

export function useSkillSources({
  active = true,
  workingDir,
  inline = false,
}: SkillSourceOptions): SkillSources {
  const directory = workingDir || getDefaultWorkingDir();
  const isCloud = use(cloudSessionContext);
  const local = usePromptSkills();
  const wanted = useMemo(() => (active ? { directory } : undefined), [active, directory]);
  const sources = useLoaded(wanted, loadSources);
  const market = useLoaded(wanted, loadMarket);
  const [failure, setFailure] = useState('');

  const items = useMemo(() => {
    const drafts = [
      ...local.skills.map(fromLocalSkill),
      ...(sources.value ?? []).map((source) => fromSource(source, inline)),
      ...(market.value ?? []).flatMap((entry) => fromMarket(entry, isCloud)),
    ];
    const found = drafts.map((draft) => toItem(draft, inline));
    return [...new Map(found.map((item) => [item.id, item])).values()];
  }, [local.skills, sources.value, market.value, inline, isCloud]);

  async function resolve({ name }: SkillItem): Promise<ComposerSelection | undefined> {
    setFailure('');
    try {
      const selection = marketSkillSelection(await fetchMarketPromptSkill(name));
      if (inline && !fitsInline(selection.instruction)) {
        throw new Error('该技能正文较长，请在普通对话中使用。');
      }
      return selection;
    } catch (error) {
      setFailure(getErrorMessage(error) || '技能加载失败');
      return undefined;
    }
  }

  const answers = [sources, market];
  const isPending = ({ value, hasFailed }: (typeof answers)[number]) => !value && !hasFailed;
  const isIncomplete = answers.some(({ hasFailed }) => hasFailed);
  return {
    items,
    local,
    pending: answers.some(isPending),
    isAgentPending: isPending(sources),
    error: failure || (isIncomplete ? '部分技能未加载，请检查连接。' : ''),
    resolve,
  };
}
