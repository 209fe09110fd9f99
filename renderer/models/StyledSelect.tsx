/*
 * Renders a button that opens a searchable list, built on the Combobox of Base UI. The chosen
 * value belongs to the caller, while the open state, the query and the marked option live here.
 * Text reaches the query by two ways, from keys on the button until the search input has the focus
 * and from the input afterwards, and both end in the same search function. Enter behind a query is
 * handled here and not by Base UI, so that it works before the list has caught up. Closing the
 * list empties the query again.
 */
import { Combobox } from '@base-ui/react/combobox';
import { Check, ChevronDown, X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { isEnter } from '../shell/ui/keys.ts';
import { IconButton } from '../shell/ui/IconButton.tsx';

const messages = defineMessages({
  search: { id: 'styledSelect.search', defaultMessage: 'Search' },
  clear: { id: 'styledSelect.clear', defaultMessage: 'Clear selection' },
  noOptions: { id: 'styledSelect.noOptions', defaultMessage: 'No options' },
});

/**
 * The value is the identity of an option: it serves as React key and decides which option is
 * selected, so it has to be unique within a list.
 */
interface StyledOption {
  value: string;
  label: string;
}

/**
 * Base UI adds preventBaseUIHandler to the events it passes on; calling it keeps the component's
 * own reaction to the key from running as well.
 */
type ComboboxKey = KeyboardEvent & { preventBaseUIHandler: () => void };

interface StyledSelectProps<Option extends StyledOption> {
  options: readonly Option[];
  value: Option | null;
  /** Null when the selection was cleared. */
  onChange: (option: Option | null) => void;
  /**
   * Shown while nothing is chosen, and also the name of the popup when there is no aria-label.
   */
  placeholder?: string;
  isClearable?: boolean;
  /**
   * Takes the clear button away too, not only the opening of the list.
   */
  isDisabled?: boolean;
  /** Gets what is typed; the options are then the caller's own answer to it. */
  onSearch?: (text: string) => void;
  id?: string;
  'aria-label'?: string;
  'aria-invalid'?: boolean;
}

/** Chooses one of many options, which typing narrows down. */
export function StyledSelect<Option extends StyledOption>({
  options,
  value,
  onChange,
  placeholder,
  isClearable = false,
  isDisabled = false,
  onSearch,
  ...trigger
}: StyledSelectProps<Option>) {
  const { formatMessage } = useIntl();
  const [open, setOpen] = useState(false);
  const field = useRef<HTMLButtonElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState('');
  // May lag behind the query and name an option that is no longer shown, so takeFound looks it up
  // again before using it.
  const [highlighted, setHighlighted] = useState<Option>();
  const wanted = query.trim().toLowerCase();
  // An empty query is contained in every label, so the whole list shows. With onSearch nothing is
  // filtered here, since the caller may offer options whose label does not contain the text.
  const shown = onSearch
    ? options
    : options.filter(({ label }) => label.toLowerCase().includes(wanted));
  // Used twice: for a gap inside the trigger, and for the button laid over that gap. The button is
  // a sibling because HTML allows no button within a button.
  const canClear = isClearable && value !== null && !isDisabled;

  function search(text: string): void {
    setQuery(text);
    onSearch?.(text);
  }

  function changeOpen(next: boolean): void {
    setOpen(next);
    // The caller hears of the empty text as well, so options it made for the last search do not
    // return at the next opening.
    if (!next) search('');
  }

  /** The focus stays away when the choice has taken the field away, or the user has gone on. */
  function returnsFocus(): boolean {
    const focused = document.activeElement;
    // The body has the focus when the focused element was removed, which does not count as the
    // user going on. Any other element outside the popup does, and the focus is then left where it
    // is.
    const isLeft = focused !== document.body && popup.current?.contains(focused) !== true;
    return field.current?.isConnected === true && !isLeft;
  }

  /** Enter behind a search takes what was found, also before the list has marked it. */
  function takeFound(event: ComboboxKey): void {
    // Enter without a query is left to Base UI, which then opens the list or takes the marked
    // option.
    if (!open || !wanted || !isEnter(event)) return;
    event.preventBaseUIHandler();
    event.preventDefault();
    // With 'Own Cloud' still marked and the query 'own s', the marked option is not among those
    // shown, so the first one shown, 'Own Server', is taken.
    const found = shown.find((option) => option.value === highlighted?.value) ?? shown[0];
    // With nothing found, Enter is swallowed and the list stays open for another try.
    if (!found) return;
    changeOpen(false);
    onChange(found);
  }

  /** A key on the closed field starts a search; more may come before the search has the focus. */
  function typeOnField(event: ComboboxKey): void {
    if (open && event.key === 'Escape') {
      // The list does not have the focus yet: the dialog around it would close instead.
      event.preventBaseUIHandler();
      // The event would otherwise bubble on to the handlers of the surrounding elements.
      event.stopPropagation();
      return changeOpen(false);
    }
    const { key, ctrlKey, metaKey, altKey } = event;
    // Named keys such as 'ArrowDown' are longer than one character. A space is text only in an
    // open list; on the closed field it keeps its meaning as the key that presses a button.
    const isText = key.length === 1 && (key !== ' ' || open) && !ctrlKey && !metaKey && !altKey;
    if (!isText) return takeFound(event);
    event.preventBaseUIHandler();
    event.preventDefault();
    // Appends to the query of the last render: 'gp' and then 't' give 'gpt'. Each key therefore
    // needs the render that followed the one before it.
    search(query + key);
    setOpen(true);
  }

  // The filter is null because the items are narrowed down already, and filtering again would hide
  // options that a caller found by other means. A null from onValueChange is dropped, so only the
  // clear button reports an emptied selection.
  return (
    <Combobox.Root<Option>
      items={shown}
      filter={null}
      onItemHighlighted={setHighlighted}
      value={value}
      isItemEqualToValue={(option, other) => option.value === other.value}
      disabled={isDisabled}
      open={open}
      onOpenChange={changeOpen}
      inputValue={query}
      onInputValueChange={search}
      onValueChange={(option) => option && onChange(option)}
      autoHighlight
    >
      <div className="relative">
        <Combobox.Trigger
          ref={field}
          data-slot="styled-select"
          className="flex h-9 w-full min-w-0 cursor-pointer items-center gap-2 rounded-md border border-border-tertiary bg-background-primary px-3 text-left text-md text-text-primary aria-invalid:border-border-danger data-disabled:cursor-not-allowed data-disabled:opacity-50 data-popup-open:border-ring-primary"
          onKeyDown={typeOnField}
          {...trigger}
        >
          <span className={value ? 'flex-1 truncate' : 'flex-1 truncate text-text-tertiary'}>
            {value?.label ?? placeholder}
          </span>
          {canClear && <span className="w-6 shrink-0" />}
          <ChevronDown className="size-3.5 shrink-0 text-text-secondary" aria-hidden />
        </Combobox.Trigger>
        {canClear && (
          <IconButton
            size="sm"
            label={formatMessage(messages.clear)}
            className="absolute top-1.5 right-8"
            onClick={() => onChange(null)}
          >
            <X />
          </IconButton>
        )}
      </div>
      <Combobox.Portal>
        <Combobox.Positioner
          className="ov-no-drag z-50 outline-none"
          sideOffset={4}
          collisionPadding={8}
        >
          <Combobox.Popup
            ref={popup}
            finalFocus={returnsFocus}
            aria-label={trigger['aria-label'] ?? placeholder}
            className="flex max-h-[min(var(--available-height),320px)] w-(--anchor-width) origin-(--transform-origin) flex-col rounded-[8px] border bg-background-primary text-text-primary shadow-lg outline-none transition-[opacity,scale] duration-150 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0"
          >
            <Combobox.Input
              className="h-9 shrink-0 border-b bg-transparent px-3 text-sm caret-accent-ink outline-none focus-visible:shadow-none"
              placeholder={formatMessage(messages.search)}
              onKeyDown={takeFound}
            />
            <Combobox.Empty className="px-3 text-sm text-text-tertiary not-empty:py-3">
              {formatMessage(messages.noOptions)}
            </Combobox.Empty>
            <Combobox.List className="min-h-0 overflow-y-auto overscroll-contain not-empty:p-1">
              {(option: Option) => (
                <Combobox.Item
                  key={option.value}
                  value={option}
                  className="flex min-h-[30px] cursor-pointer items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none data-disabled:opacity-50 data-highlighted:bg-background-secondary"
                >
                  <span className="min-w-0 flex-1 wrap-anywhere">{option.label}</span>
                  <Combobox.ItemIndicator>
                    <Check className="size-3.5" aria-hidden />
                  </Combobox.ItemIndicator>
                </Combobox.Item>
              )}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}
