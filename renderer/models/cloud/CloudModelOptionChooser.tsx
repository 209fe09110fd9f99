/*
 * Shows the values of one setting in a popover beside the detail panel. It is open for as long as
 * it is mounted: a click only reports the value through onSave, and closing is asked for through
 * onBack, so the owner decides when it goes. Keys move the focus among the entries, whose buttons
 * stand in the same order as the values array; scrolling and initial focus rely on that shared
 * order.
 */
import { Popover } from '@base-ui/react/popover';
import { Check } from 'lucide-react';
import { type KeyboardEvent, useId, useLayoutEffect, useState } from 'react';
import { stepsByKey } from '../../shell/ui/arrowKeys.ts';
import { formatModelOption } from './cloudModelSettings.ts';

/**
 * In pixels. It sets the height of each entry and is used to work out the scroll position, so both
 * must use this one value.
 */
const ROW_HEIGHT = 40;

interface CloudModelOptionChooserProps<Value extends string | number> {
  /** The fact whose value is chosen. */
  anchor: HTMLElement;
  label: string;
  /**
   * Must not contain defaultValue, which is added as an entry of its own; values also serve as
   * React keys.
   */
  options: readonly Value[];
  /** Stands for the model's own default. */
  defaultValue: Value;
  current: Value;
  /**
   * Only dims the entries. A click still calls onSave, so the owner must ignore it while saving.
   */
  busy: boolean;
  /** The list was opened by a key: the focus goes into it. */
  keyboard: boolean;
  onSave: (value: Value) => void;
  /** Closes the list; `byKey` gives the focus back to the fact. */
  onBack: (byKey: boolean) => void;
}

/** The list stands beside the panel, a little above the fact: the chosen entry is then near. */
function besidePanel(fact: HTMLElement) {
  const panel = fact.closest('[data-model-detail]') ?? fact;
  // A virtual anchor with its left and right edges from the panel and its top and height from the
  // fact. A panel from 100 to 340 and a fact at top 200, 30 high, give a box at 100,200 of 240 by
  // 30. Both are measured at each call, so the position is never a stale one.
  return {
    contextElement: fact,
    getBoundingClientRect: () => {
      const { left, right } = panel.getBoundingClientRect();
      const { top, height } = fact.getBoundingClientRect();
      return new DOMRect(left, top, right - left, height);
    },
  };
}

export function CloudModelOptionChooser<Value extends string | number>({
  anchor,
  label,
  options,
  defaultValue,
  current,
  busy,
  keyboard,
  onSave,
  onBack,
}: CloudModelOptionChooserProps<Value>) {
  // The default comes last, so one step up from it is the last real option.
  const values = [...options, defaultValue];
  // It is -1 when current is not among the values. The list then starts at the top, and opening by
  // key falls back to the popup's usual initial focus.
  const chosenIndex = values.indexOf(current);
  // The list is there only after the portal has been made.
  const [list, setList] = useState<HTMLFieldSetElement | null>(null);
  const headingId = useId();
  const buttonsOf = (view: ParentNode | null) => [...(view?.querySelectorAll('button') ?? [])];

  // A layout effect, so the list is already scrolled when it is first painted.
  useLayoutEffect(() => {
    if (!list) return;
    // Counts the rows that fit in half the list. With a clientHeight of 244 that is 3, so chosen
    // index 5 scrolls to (5 - 3) * 40 = 80; an index up to 3 stays at 0.
    const rowsAbove = Math.floor(list.clientHeight / (2 * ROW_HEIGHT));
    list.scrollTo({ top: Math.max(0, chosenIndex - rowsAbove) * ROW_HEIGHT });
  }, [list, chosenIndex]);

  // Keys not handled here return before preventDefault, so Enter still clicks the focused entry.
  // Handled ones are stopped because React passes events from a portal on to the parents in the
  // component tree, where arrows have other meanings.
  function handleKeyDown(event: KeyboardEvent): void {
    const buttons = buttonsOf(list);
    const index = buttons.findIndex((button) => button === document.activeElement);
    const step = stepsByKey[event.key];
    if (event.key === 'ArrowLeft' || event.key === 'Escape') onBack(true);
    else if (step) buttons[step(index, buttons.length)]?.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  // Opened by pointer, the list leaves the focus on the fact, whose own keys keep working. A
  // dismissal by the popover itself, such as a click outside, reports onBack(false), so the focus
  // is not pulled back.
  return (
    <Popover.Root open onOpenChange={(open) => !open && onBack(false)}>
      <Popover.Portal>
        <Popover.Positioner
          className="ov-no-drag z-50"
          anchor={besidePanel(anchor)}
          side="right"
          align="start"
          sideOffset={-5}
          alignOffset={-80}
          collisionPadding={8}
          collisionAvoidance={{ side: 'shift', align: 'shift' }}
        >
          <Popover.Popup
            initialFocus={() => keyboard && (buttonsOf(list)[chosenIndex] ?? true)}
            finalFocus={false}
            aria-labelledby={headingId}
            className="w-44 rounded-[8px] border bg-background-primary text-sm text-text-primary shadow-lg outline-none"
            onKeyDown={handleKeyDown}
          >
            <div id={headingId} className="px-3 pt-2 pb-1 text-xs text-text-tertiary">
              {label}
            </div>
            <fieldset
              ref={setList}
              aria-labelledby={headingId}
              className="max-h-[244px] overflow-y-auto overscroll-contain px-1 pb-1"
            >
              {values.map((value) => (
                <button
                  key={value}
                  type="button"
                  aria-pressed={value === current}
                  // Not `disabled`: after a failed save the keys go on from here.
                  aria-disabled={busy}
                  style={{ height: ROW_HEIGHT }}
                  className="flex w-full items-center gap-2 rounded-sm px-2 text-left hover:bg-background-secondary focus-visible:bg-background-secondary focus-visible:shadow-none focus-visible:outline-none aria-disabled:opacity-50"
                  onClick={() => onSave(value)}
                >
                  <span className="min-w-0 flex-1 truncate tabular-nums">
                    {value === defaultValue ? '模型默认' : formatModelOption(value)}
                  </span>
                  {value === current && <Check className="size-3.5" aria-hidden />}
                </button>
              ))}
            </fieldset>
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
