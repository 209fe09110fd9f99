import {
  ChevronLeft,
  ChevronRight,
  FilePlus,
  type LucideIcon,
  Network,
  ScanLine,
  SlidersHorizontal,
} from 'lucide-react';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { classes } from '../shell/classes.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { PickItem, PickList } from './PickList.tsx';

/** `width` is that of the panel beside the entry, in pixels; 0 for one that acts at once. */
const composerMenuItems = [
  { key: 'files', label: '添加文件', icon: FilePlus, width: 200 },
  { key: 'knowledge', label: '连接知识库', icon: kindIcons.knowledge, width: 0 },
  { key: 'group', label: '引用分组文件', icon: kindIcons.folder, width: 238 },
  { key: 'screenshot', label: '截图提问', icon: ScanLine, width: 0 },
  { key: 'mode', label: '模式', icon: SlidersHorizontal, width: 200 },
  { key: 'experts', label: '专家', icon: kindIcons.expert, width: 240 },
  { key: 'teams', label: '团队', icon: kindIcons.team, width: 294 },
  { key: 'skills', label: '技能', icon: kindIcons.skill, width: 320 },
  { key: 'connections', label: '连接器', icon: kindIcons.connector, width: 248 },
  { key: 'agents', label: '分配子代理', icon: Network, width: 0 },
] as const satisfies readonly { key: string; label: string; icon: LucideIcon; width: number }[];

type MenuItem = (typeof composerMenuItems)[number];
type MenuKey = MenuItem['key'];

/** What an entry does, or shows beside it. One without either is not in the menu. */
export type MenuContent = Partial<Record<MenuKey, (() => void) | ReactNode>>;

const panelClass = 'rounded-[8px] border bg-background-primary p-1 shadow-lg';

/** Below this width a panel has no room beside the entries and covers them. */
const isNarrow = () => window.innerWidth < 536;

const isTextField = (element: EventTarget | null) =>
  element instanceof HTMLTextAreaElement ||
  (element instanceof HTMLInputElement && /^(?:text|search|url)$/.test(element.type));

const CROSSING_MS = 120;

interface AddMenuEntriesProps {
  /** The column of entries; with the focus on it the arrow keys go to the first or the last one. */
  ref: RefObject<HTMLDivElement | null>;
  content: MenuContent;
}

/** The entries with the panel of the current one beside them, or over them in a narrow window. */
export function AddMenuEntries({ ref: column, content }: AddMenuEntriesProps) {
  const [current, setCurrent] = useState<MenuItem>();
  const panel = useRef<HTMLDivElement>(null);
  const hasPanel = ({ key }: MenuItem) => typeof content[key] !== 'function';

  // `flushSync` puts the focus at once: the next key may be on its way already.
  function enter(item: MenuItem): void {
    flushSync(() => setCurrent(item));
    const all = panel.current?.querySelectorAll<HTMLElement>('input, button:not([data-back])');
    const controls = [...(all ?? [])].filter((control) => control.checkVisibility());
    (controls.find(isTextField) ?? controls[0])?.focus({ preventScroll: true });
  }

  function goBack(): void {
    const entry = column.current?.querySelector<HTMLElement>('[aria-expanded=true]');
    if (isNarrow()) flushSync(() => setCurrent(undefined));
    entry?.focus({ preventScroll: true });
  }

  const crossing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const stopCrossing = () => clearTimeout(crossing.current);
  useEffect(() => stopCrossing, []);

  /** On its way to a panel the pointer may cross other entries; only one it rests on counts. */
  function point(item: MenuItem): void {
    stopCrossing();
    if (current) crossing.current = setTimeout(() => show(item), CROSSING_MS);
    else show(item);
  }

  /** Moving the pointer takes no panel from somebody who types in it. */
  function show(item: MenuItem): void {
    if (isNarrow()) return;
    const { activeElement } = document;
    const isTyping = isTextField(activeElement) && (activeElement as HTMLInputElement).value;
    if (isTyping && panel.current?.contains(activeElement)) return;
    setCurrent(hasPanel(item) ? item : undefined);
  }

  function answerKey(event: KeyboardEvent<HTMLElement>): void {
    const { key, target } = event;
    // What opens from a panel has keys of its own.
    if (!(target instanceof HTMLElement) || event.defaultPrevented) return;
    if (column.current?.contains(target)) {
      const item = composerMenuItems.find((entry) => entry.key === target.dataset['entry']);
      if (key === 'ArrowRight' && item && hasPanel(item)) enter(item);
    } else if (key === 'ArrowLeft' && panel.current?.contains(target) && !isTextField(target)) {
      goBack();
    }
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of its entries
    <div className="relative text-sm" onKeyDown={answerKey}>
      <PickList
        ref={column}
        tabIndex={-1}
        className={classes(
          panelClass,
          'max-h-(--available-height) w-48 overflow-y-auto outline-none',
          current && 'max-[535px]:invisible',
        )}
      >
        {composerMenuItems.map((item) => {
          const { key, label, icon: Icon } = item;
          const act = content[key];
          if (!act) return null;
          const isAction = typeof act === 'function';
          return (
            <PickItem
              key={key}
              data-entry={key}
              aria-expanded={isAction ? undefined : item === current}
              onClick={isAction ? (act as () => void) : () => enter(item)}
              onFocus={() => show(item)}
              onPointerEnter={() => point(item)}
              onPointerLeave={stopCrossing}
            >
              <Icon aria-hidden />
              <span className="flex-1">{label}</span>
              {!isAction && <ChevronRight aria-hidden />}
            </PickItem>
          );
        })}
      </PickList>
      {current && (
        <Panel key={current.key} ref={panel} width={current.width}>
          <PickItem data-back className="min-[536px]:hidden" onClick={goBack}>
            <ChevronLeft aria-hidden />
            返回
          </PickItem>
          {content[current.key] as ReactNode}
        </Panel>
      )}
    </div>
  );
}

const MARGIN = 8;
/** A panel's first entry stands this far below its upper edge. */
const INSET = 7;

interface PanelProps {
  ref: RefObject<HTMLDivElement | null>;
  width: number;
  children: ReactNode;
}

/** A panel begins at the height of its entry, as far as the window has room below. */
function Panel({ ref, width, children }: PanelProps) {
  useLayoutEffect(() => {
    const panel = ref.current;
    const menu = panel?.parentElement;
    const entry = menu?.querySelector('[data-entry][aria-expanded=true]');
    if (!panel || !menu || !entry) return;
    // The panel goes up to have room, and stays there: a search would move away under the user.
    let top = entry.getBoundingClientRect().top - INSET;
    const place = () => {
      const lowest = window.innerHeight - panel.offsetHeight - MARGIN;
      top = Math.max(MARGIN, Math.min(top, lowest));
      panel.style.top = `${top - menu.getBoundingClientRect().top}px`;
    };
    place();
    const observer = new ResizeObserver(place);
    observer.observe(panel);
    return () => observer.disconnect();
  }, [ref]);
  return (
    <PickList
      ref={ref}
      style={{ width }}
      className={classes(
        panelClass,
        'absolute left-[calc(100%+4px)] max-h-[calc(100vh-16px)] max-w-[calc(100vw-16px)] overflow-y-auto max-[535px]:left-0',
      )}
    >
      {children}
    </PickList>
  );
}
