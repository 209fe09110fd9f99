import { Search } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { isComposing, isEnter } from '../../shell/ui/keys.ts';

interface PickerSearchFieldProps {
  label: string;
  placeholder?: string;
  maxLength?: number;
  query: string;
  change: (query: string) => void;
  /** Whether Enter takes the first entry of the section's list. */
  entersFirst?: boolean;
}

/** The keys that a menu around the field may see: to close, to leave, and to go to the entries. */
const MENU_KEYS = new Set(['Escape', 'Tab', 'ArrowUp', 'ArrowDown']);

/** The search in a `section` of a menu. */
export function PickerSearchField({
  label,
  placeholder = label,
  maxLength,
  query,
  change,
  entersFirst = true,
}: PickerSearchFieldProps) {
  function answerKey(event: KeyboardEvent<HTMLInputElement>): void {
    if (isComposing(event) || !MENU_KEYS.has(event.key)) event.stopPropagation();
    if (!isEnter(event)) return;
    event.preventDefault();
    if (!entersFirst) return;
    const section = event.currentTarget.closest('section');
    section?.querySelector<HTMLButtonElement>('ul button:enabled')?.click();
  }
  return (
    <label className="-mx-1 -mt-1 mb-1 flex items-center gap-2 border-b px-3 py-1 text-text-tertiary">
      <Search aria-hidden strokeWidth={2} className="size-3.5 shrink-0" />
      <input
        type="text"
        role="searchbox"
        aria-label={label}
        placeholder={placeholder}
        maxLength={maxLength}
        value={query}
        autoComplete="off"
        spellCheck={false}
        className="h-7 min-w-0 flex-1 border-0 bg-transparent text-sm text-text-primary shadow-none outline-none"
        onChange={({ target }) => change(target.value)}
        onKeyDown={answerKey}
      />
    </label>
  );
}

interface PickerProps {
  label: string;
  search: PickerSearchFieldProps;
  /** The entries, each in a list item. */
  children: ReactNode;
  /** What there is to say about the list, such as that nothing matches. */
  status?: string | undefined;
  footer: ReactNode;
}

/** A searchable list beside the composer's menu. */
export function Picker({ label, search, children, status, footer }: PickerProps) {
  return (
    <section aria-label={label}>
      <PickerSearchField {...search} />
      {/* The height stays, so that nothing moves while the user types or the entries arrive. */}
      <div className="flex h-[min(18rem,45vh)] flex-col">
        <ul className="min-h-0 overflow-y-auto overscroll-contain">{children}</ul>
        <output className="px-2 py-1.5 text-xs text-pretty text-text-tertiary empty:hidden">
          {status}
        </output>
      </div>
      <div className="-mx-1 mt-1 -mb-1 border-t p-1">{footer}</div>
    </section>
  );
}

export const matchesQuery = (query: string, ...texts: readonly string[]): boolean =>
  texts.join(' ').toLowerCase().includes(query.trim().toLowerCase());
