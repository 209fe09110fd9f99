/*
 * Draws a button that opens a list of options, built on Base UI's select. The parent owns the
 * chosen value: a pick goes out through onValueChange and shows once it returns as `value`. The
 * same options feed the root, which finds the label for the closed field, and the items of the
 * popup. The popup is drawn in a portal, so a parent that clips its content does not cut it off.
 */
import { Select as BaseSelect } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../classes.ts';
import { pickClass } from './pickClass.ts';

export interface SelectOption<Value extends string> {
  /**
   * Also the React key of the item, so it must be unique within the list.
   */
  value: Value;
  label: ReactNode;
  /**
   * Left out counts as false; a disabled option stays visible but cannot be picked.
   */
  disabled?: boolean;
}

interface SelectProps<Value extends string> {
  options: readonly SelectOption<Value>[];
  /**
   * Null means that nothing is chosen, and the placeholder shows unless shownValue stands in.
   */
  value: Value | null;
  /**
   * Never called with null: the root's handler drops that value before it gets here.
   */
  onValueChange: (value: Value) => void;
  /** The list is about to be seen: time to bring it up to date. */
  onOpen?: () => void;
  placeholder?: string;
  /** Stands in the closed field instead of the chosen option's label. */
  shownValue?: ReactNode;
  disabled?: boolean;
  /** Draws it as one of the small buttons in a row, instead of a field. */
  inBar?: boolean;
  /**
   * Goes to the trigger with the other remaining props, so a label's htmlFor points at the button
   * and not at the popup.
   */
  id?: string;
  /**
   * Added to the trigger's classes, not to those of the popup.
   */
  className?: string;
  'aria-label'?: string;
  'data-testid'?: string;
}

/**
 * Used only outside a bar; with inBar, pickClass takes its place as a whole. The data-* variants
 * answer to attributes that Base UI sets on the trigger.
 */
const fieldClass =
  'flex h-9 w-full min-w-0 cursor-pointer items-center gap-2 rounded-md border border-border-tertiary bg-background-primary px-3 text-md text-text-primary ' +
  'data-disabled:cursor-not-allowed data-disabled:opacity-50 data-popup-open:border-ring-primary';

/** A field that offers a short list of values. */
export function Select<Value extends string>({
  options,
  value,
  onValueChange,
  onOpen,
  placeholder,
  shownValue,
  disabled = false,
  inBar = false,
  className,
  ...rest
}: SelectProps<Value>) {
  // Base UI reports opening and closing through one callback, and only opening is passed on to
  // onOpen. With alignItemWithTrigger off, the popup stands 4 px from the trigger instead of
  // laying the chosen item over it. It is at least as wide as the trigger and scrolls once it
  // would exceed the available height.
  return (
    <BaseSelect.Root<Value>
      items={options}
      value={value}
      disabled={disabled}
      onValueChange={(chosen) => chosen !== null && onValueChange(chosen)}
      onOpenChange={(isOpen) => isOpen && onOpen?.()}
    >
      <BaseSelect.Trigger
        data-slot="select-trigger"
        className={classes(inBar ? pickClass : fieldClass, className)}
        {...rest}
      >
        <BaseSelect.Value
          className="min-w-0 flex-1 truncate text-left data-placeholder:text-text-tertiary"
          placeholder={placeholder}
        >
          {shownValue}
        </BaseSelect.Value>
        <BaseSelect.Icon>
          <ChevronDown
            className={inBar ? 'size-3' : 'size-3.5 text-text-secondary'}
            strokeWidth={2}
            aria-hidden
          />
        </BaseSelect.Icon>
      </BaseSelect.Trigger>
      <BaseSelect.Portal>
        <BaseSelect.Positioner
          className="ov-no-drag z-50 outline-none"
          sideOffset={4}
          collisionPadding={8}
          alignItemWithTrigger={false}
        >
          <BaseSelect.Popup
            data-slot="select-content"
            className="max-h-(--available-height) min-w-(--anchor-width) origin-(--transform-origin) overflow-y-auto rounded-[8px] border bg-background-primary p-1 text-text-primary shadow-lg outline-none transition-[opacity,scale] duration-150 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0"
          >
            {options.map((option) => (
              <BaseSelect.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled ?? false}
                data-slot="select-item"
                className="flex min-h-[30px] cursor-pointer items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-background-secondary data-highlighted:shadow-none"
              >
                <BaseSelect.ItemText className="min-w-0 flex-1">{option.label}</BaseSelect.ItemText>
                <BaseSelect.ItemIndicator>
                  <Check className="size-3.5" aria-hidden />
                </BaseSelect.ItemIndicator>
              </BaseSelect.Item>
            ))}
          </BaseSelect.Popup>
        </BaseSelect.Positioner>
      </BaseSelect.Portal>
    </BaseSelect.Root>
  );
}
