import {
  ChevronLeft,
  ChevronRight,
  FilePlus,
  type LucideIcon,
  Network,
  Plus,
  SlidersHorizontal,
  X,
} from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { classes } from '../shell/classes.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../shell/ui/Popover.tsx';
import { PickDivider, PickItem, PickList } from './PickList.tsx';

interface ComposerAddMenuProps {
  disabled?: boolean;
  /** Opens the chooser for files of this computer. */
  local: () => void;
  /** What the host adds to the files, such as the folder that the agent works in. */
  extras?: ReactNode;
  /** The switch for questions only. */
  mode: ReactNode;
  /** Opens the dialog for sub-agents. */
  delegate: () => void;
}

interface Entry {
  readonly label: string;
  readonly icon: LucideIcon;
  readonly panel: ReactNode;
}

const isTextField = (element: EventTarget) =>
  element instanceof HTMLInputElement && element.type === 'text';

/** The "+" of a composer: everything that can go into a message besides typed text. */
export function ComposerAddMenu({ disabled, local, extras, mode, delegate }: ComposerAddMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const pickFiles = () => {
    setOpen(false);
    local();
  };
  const entries: readonly Entry[] = [
    {
      label: '添加文件',
      icon: FilePlus,
      panel: (
        <>
          <PickItem onClick={pickFiles}>本地文件</PickItem>
          {extras && (
            <>
              <PickDivider />
              {extras}
            </>
          )}
        </>
      ),
    },
    { label: '模式', icon: SlidersHorizontal, panel: mode },
  ];
  const Icon = isOpen ? X : Plus;
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        aria-label="添加"
        title="可添加文件、切换模式"
        disabled={disabled}
        className="grid size-7 shrink-0 place-items-center rounded-md text-text-secondary transition-colors duration-[120ms] not-disabled:hover:bg-background-tertiary not-disabled:hover:text-text-primary aria-expanded:bg-background-tertiary aria-expanded:text-text-primary disabled:opacity-50"
      >
        <Icon aria-hidden strokeWidth={1.75} className="size-4" />
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="start"
        sideOffset={8}
        className="overflow-visible border-0 bg-transparent p-0 shadow-none"
      >
        <Entries
          entries={entries}
          delegate={() => {
            setOpen(false);
            delegate();
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

const panelClass = 'rounded-[8px] border bg-background-primary p-1 shadow-lg';

/** The entries with the panel of the current one beside them, or over them in a narrow window. */
function Entries({ entries, delegate }: { entries: readonly Entry[]; delegate: () => void }) {
  const [current, setCurrent] = useState<string>();
  const entry = entries.find(({ label }) => label === current);

  function answerKey(event: KeyboardEvent<HTMLElement>): void {
    const column = event.currentTarget;
    // What opens from a panel has keys of its own.
    if (!(event.target instanceof Node && column.contains(event.target))) return;
    const isInside = column.querySelector('[data-panel]')?.contains(document.activeElement);
    if (event.key === 'ArrowRight' && !isInside && entry) {
      // The panel's first button, the way back, is there only in a narrow window.
      const controls = column.querySelectorAll<HTMLElement>('[data-panel] :is(button, input)');
      [...controls].find((control) => control.checkVisibility())?.focus();
    } else if (event.key === 'ArrowLeft' && isInside && !isTextField(event.target)) {
      column.querySelector<HTMLElement>('[data-entry][aria-expanded=true]')?.focus();
    }
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of its entries
    <div className="relative flex items-end gap-1 text-sm" onKeyDown={answerKey}>
      <PickList className={classes(panelClass, 'w-48', entry && 'max-[535px]:hidden')}>
        {entries.map(({ label, icon: Icon }) => (
          <PickItem
            key={label}
            data-entry
            aria-expanded={label === current}
            onClick={() => setCurrent(label)}
            onFocus={() => window.innerWidth >= 536 && setCurrent(label)}
            onPointerEnter={() => window.innerWidth >= 536 && setCurrent(label)}
          >
            <Icon aria-hidden />
            <span className="flex-1">{label}</span>
            <ChevronRight aria-hidden />
          </PickItem>
        ))}
        <PickItem
          onClick={delegate}
          onFocus={() => setCurrent(undefined)}
          onPointerEnter={() => setCurrent(undefined)}
        >
          <Network aria-hidden />
          分配子代理
        </PickItem>
      </PickList>
      {entry && (
        <PickList data-panel className={classes(panelClass, 'w-60')}>
          <PickItem className="min-[536px]:hidden" onClick={() => setCurrent(undefined)}>
            <ChevronLeft aria-hidden />
            返回
          </PickItem>
          {entry.panel}
        </PickList>
      )}
    </div>
  );
}
