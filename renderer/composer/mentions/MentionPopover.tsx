import {
  type CSSProperties,
  type Ref,
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { useLoaded } from '../../lib/useLoaded.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { zIndexLayers } from '../../shell/ui/layers.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { ComposerSelection } from '../sending/selections.ts';
import { toSelection, useSkillSources } from '../skills/skillSources.ts';
import { fromSkill, listMentions, listSlashCommands, type MentionItem } from './mentionItems.ts';
import { mentionItemIcon } from './mentionIcons.ts';
import { orderCommands, orderMentions } from './mentionOrder.ts';

const mentionPopoverMessages = defineMessages({
  scanningFiles: { id: 'mentionPopover.scanningFiles', defaultMessage: 'Scanning files...' },
  loadingCommands: { id: 'mentionPopover.loadingCommands', defaultMessage: 'Loading commands...' },
  itemsFound: {
    id: 'mentionPopover.itemsFound',
    defaultMessage: '{count, plural, one {# item} other {# items}} found',
  },
  noItemsFound: {
    id: 'mentionPopover.noItemsFound',
    defaultMessage: 'No items found matching "{query}"',
  },
  noCommandsFound: {
    id: 'mentionPopover.noCommandsFound',
    defaultMessage: 'No commands found matching "{query}"',
  },
});

export interface MentionPopoverHandle {
  getDisplayFiles: () => readonly MentionItem[];
  /** The list is still empty, but more may come. */
  isWaiting: () => boolean;
  /** The chosen skill is on its way. What the user writes meanwhile is not for the list. */
  isFetching: () => boolean;
  selectFile: (index: number) => void;
}

interface MentionPopoverProps {
  ref: Ref<MentionPopoverHandle>;
  /** The list has this id, its options this id with their place behind it. */
  id: string;
  /** Names the current option to screen readers. */
  field: RefObject<HTMLTextAreaElement | null>;
  /** The CSS anchor above which it stands. */
  anchor: string;
  isSlashCommand: boolean;
  query: string;
  selectedIndex: number;
  onSelectedIndexChange: (index: number) => void;
  /** Gets the text that takes the place of the typed one, and closes the list, as the next one does. */
  onSelect: (text: string) => void;
  onSelectSkill: (skill: ComposerSelection) => Promise<void>;
  onClose: () => void;
  /** What the list has to offer is known now. */
  onLoaded: () => void;
  /** The agent has no tools, so the texts of skills go into the message. */
  inlineSkills: boolean;
  workingDir: string;
  sessionId: string | null;
}

interface Wanted {
  readonly isSlashCommand: boolean;
  readonly workingDir: string;
  readonly sessionId: string | null;
}

async function loadItems({ isSlashCommand, workingDir, sessionId }: Wanted) {
  try {
    if (isSlashCommand) return await listSlashCommands(workingDir);
    return await listMentions(workingDir, sessionId ?? undefined);
  } catch (error) {
    console.error('Error loading popover items:', error);
    throw error;
  }
}

/** The files, or the skills and commands, that match what is typed behind "@" or "/". */
export function MentionPopover({
  ref,
  id,
  field,
  anchor,
  isSlashCommand,
  query,
  selectedIndex,
  onSelectedIndexChange,
  onSelect,
  onSelectSkill,
  onClose,
  onLoaded,
  inlineSkills,
  workingDir,
  sessionId,
}: MentionPopoverProps) {
  const { formatMessage } = useIntl();
  const popover = useRef<HTMLDivElement>(null);
  const [isFetching, setFetching] = useState(false);
  const wanted = useMemo(
    () => ({ isSlashCommand, workingDir, sessionId }),
    [isSlashCommand, workingDir, sessionId],
  );
  const { value: loaded, hasFailed } = useLoaded(wanted, loadItems);
  const sources = useSkillSources({ active: isSlashCommand, workingDir, inline: inlineSkills });
  const skills = isSlashCommand ? sources.items : undefined;
  // Without the agent's commands and skills another entry would be the best match.
  const isLoading = (!loaded && !hasFailed) || (isSlashCommand && sources.isAgentPending);
  const items = useMemo(() => {
    if (isLoading) return [];
    if (!skills) return orderMentions(loaded ?? [], query);
    const selectable = skills.filter((skill) => skill.selectable).map(fromSkill);
    return orderCommands([...selectable, ...(loaded ?? [])], query);
  }, [isLoading, skills, loaded, query]);

  async function select({ skill, insertText }: MentionItem): Promise<void> {
    if (!skill) return onSelect(insertText);
    setFetching(skill.deferred);
    const selection = skill.deferred ? await sources.resolve(skill) : skill;
    if (selection) await onSelectSkill(toSelection(selection));
    setFetching(false);
  }

  const isWaiting = isLoading || (isSlashCommand && sources.pending && items.length === 0);
  useImperativeHandle(ref, () => ({
    getDisplayFiles: () => items,
    isWaiting: () => isWaiting,
    isFetching: () => isFetching,
    selectFile: (index) => {
      const item = items[index];
      if (item) void select(item);
    },
  }));

  const shown = useRef({ items, query });
  const keepChoice = useEffectEvent(() => {
    const before = shown.current;
    shown.current = { items, query };
    const chosen = before.items[selectedIndex];
    if (selectedIndex === 0 || !chosen || before.query !== query) return;
    const place = items.findIndex(
      ({ itemType, relativePath }) =>
        itemType === chosen.itemType && relativePath === chosen.relativePath,
    );
    if (place >= 0) onSelectedIndexChange(place);
  });
  // Skills of the market may come while the user goes through the list.
  useLayoutEffect(() => keepChoice(), [items, query]);

  const isEmpty = items.length === 0;
  useEffect(() => {
    const box = field.current;
    if (!box || isEmpty) return;
    box.setAttribute('aria-controls', id);
    box.setAttribute('aria-activedescendant', `${id}-${selectedIndex}`);
    return () => {
      box.removeAttribute('aria-controls');
      box.removeAttribute('aria-activedescendant');
    };
  }, [field, id, isEmpty, selectedIndex]);

  const tellLoaded = useEffectEvent(onLoaded);
  useEffect(() => {
    if (!isWaiting) tellLoaded();
  }, [isWaiting]);

  useEffect(() => {
    const closeFromOutside = ({ target }: PointerEvent) => {
      if (target instanceof Node && !popover.current?.contains(target)) onClose();
    };
    document.addEventListener('pointerdown', closeFromOutside, { capture: true });
    return () => document.removeEventListener('pointerdown', closeFromOutside, { capture: true });
  }, [onClose]);

  const trouble = hasFailed
    ? isSlashCommand
      ? '指令未加载，请检查连接。'
      : '无法读取工作目录。'
    : isSlashCommand
      ? sources.error || sources.local.error
      : !isWaiting && isEmpty && !query && '工作目录中没有可以引用的文件。';

  function summarize(): string {
    const { scanningFiles, loadingCommands, itemsFound, noItemsFound, noCommandsFound } =
      mentionPopoverMessages;
    const count = items.length;
    if (isWaiting) return formatMessage(isSlashCommand ? loadingCommands : scanningFiles);
    if (count > 0 || (!query && !trouble)) return formatMessage(itemsFound, { count });
    if (hasFailed || !query) return '';
    return formatMessage(isSlashCommand ? noCommandsFound : noItemsFound, { query });
  }

  return createPortal(
    <div
      className="pointer-events-none fixed inset-x-2 top-2 flex flex-col justify-end"
      style={{
        zIndex: zIndexLayers.POPOVER,
        bottom: `calc(anchor(${anchor} top) + 12px)`,
        left: `clamp(8px, anchor(${anchor} left), max(8px, 100vw - 520px))`,
      }}
    >
      {/* The text box keeps the keyboard. */}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are answered there */}
      <div
        ref={popover}
        className="pointer-events-auto flex min-h-0 w-[min(32rem,100%)] flex-col rounded-lg border bg-background-primary p-1 text-sm text-text-primary shadow-lg"
        onMouseDown={(event) => event.preventDefault()}
      >
        <output className="flex min-h-6 items-center gap-2 px-2 text-xs text-text-tertiary empty:hidden">
          {(isWaiting || isFetching) && <Spinner className="size-3.5" />}
          {summarize()}
        </output>
        {items.length > 0 && (
          <MentionList
            id={id}
            items={items}
            query={query}
            selectedIndex={selectedIndex}
            onPick={(index) => {
              onSelectedIndexChange(index);
              void select(items[index]!);
            }}
          />
        )}
        <output className="block px-2 py-1 text-xs text-text-secondary empty:hidden">
          {trouble}
        </output>
      </div>
    </div>,
    document.body,
  );
}

const ROW_PX = 30;
const LIST_PX = 280;
/** Rows drawn above and below those in sight. */
const AHEAD = 4;

interface MentionListProps {
  id: string;
  items: readonly MentionItem[];
  query: string;
  selectedIndex: number;
  onPick: (index: number) => void;
}

/** However many entries there are, only those near the ones in sight are drawn. */
function MentionList({ id, items, query, selectedIndex, onPick }: MentionListProps) {
  const list = useRef<HTMLDivElement>(null);
  const [top, setTop] = useState(0);

  useEffect(() => {
    const box = list.current;
    if (!box) return;
    const start = selectedIndex * ROW_PX;
    const end = start + ROW_PX - box.clientHeight;
    const isInView = start >= box.scrollTop && end <= box.scrollTop;
    if (!isInView) box.scrollTo({ top: start < box.scrollTop ? start : end });
  }, [query, selectedIndex]);

  const first = Math.max(0, Math.floor(top / ROW_PX) - AHEAD);
  const drawn = items.slice(first, first + LIST_PX / ROW_PX + 2 * AHEAD);
  return (
    // The keyboard stays in the text box, which names the current option.
    <div
      ref={list}
      id={id}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no native list can be drawn like this
      role="listbox"
      aria-label="可添加的内容"
      className="min-h-0 overflow-y-auto motion-safe:scroll-smooth"
      style={{ maxHeight: LIST_PX }}
      onScroll={({ currentTarget }) => setTop(currentTarget.scrollTop)}
    >
      <div role="presentation" className="relative" style={{ height: items.length * ROW_PX }}>
        {drawn.map((item, index) => (
          <MentionRow
            // With the next key most rows show something else; to make them anew takes longer.
            key={first + index}
            id={`${id}-${first + index}`}
            item={item}
            isSelected={first + index === selectedIndex}
            position={{ 'aria-posinset': first + index + 1, 'aria-setsize': items.length }}
            style={{ top: (first + index) * ROW_PX, height: ROW_PX }}
            onPick={() => onPick(first + index)}
          />
        ))}
      </div>
    </div>
  );
}

interface MentionRowProps {
  id: string;
  item: MentionItem;
  isSelected: boolean;
  position: { 'aria-posinset': number; 'aria-setsize': number };
  style: CSSProperties;
  onPick: () => void;
}

function MentionRow({ id, item, isSelected, position, style, onPick }: MentionRowProps) {
  const { name, extra, itemType, skill } = item;
  const { glyph: Glyph, colour } = mentionItemIcon(item);
  const isPlace = itemType === 'File' || itemType === 'Directory';
  const kind = skill?.origin ?? { Builtin: '会话指令', Recipe: '工作流' }[itemType as string];
  return (
    <button
      type="button"
      tabIndex={-1}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no native option can be drawn like this
      role="option"
      id={id}
      aria-selected={isSelected}
      title={extra}
      {...position}
      style={style}
      className={classes(
        'absolute inset-x-0 flex cursor-pointer items-center gap-2 rounded-sm px-2 text-left hover:bg-background-secondary',
        isSelected && 'bg-background-tertiary hover:bg-background-tertiary',
      )}
      onClick={onPick}
    >
      <Glyph aria-hidden strokeWidth={1.75} className="size-4 shrink-0" style={{ color: colour }} />
      <span className="max-w-[60%] shrink-0 truncate">{name}</span>
      <span
        // The end tells paths apart, so they are cut at the beginning.
        dir={isPlace ? 'rtl' : undefined}
        className="min-w-0 flex-1 truncate text-left text-xs text-text-tertiary"
      >
        <bdi dir="ltr">{extra}</bdi>
      </span>
      {kind && <span className="shrink-0 text-xs text-text-tertiary">{kind}</span>}
    </button>
  );
}
