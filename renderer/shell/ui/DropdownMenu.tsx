/*
 * Dresses the Base UI menu in the look of the shell. Root, trigger and groups are passed through
 * as they are; the content puts a positioner and a popup into a portal, and the items inside share
 * the `row` style. Open state, keyboard movement and the chosen radio value stay with Base UI,
 * which shows them through data attributes that the classes here pick up.
 */
import { Menu } from '@base-ui/react/menu';
import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../classes.ts';

type WithClass<Props> = Omit<Props, 'className'> & { className?: string | undefined };
/**
 * These props belong to the positioner, not the popup, so `DropdownMenuContent` has to pick them
 * out of `rest`.
 */
type Placement = Pick<
  ComponentProps<typeof Menu.Positioner>,
  'align' | 'alignOffset' | 'side' | 'sideOffset' | 'anchor'
>;

export const DropdownMenu = Menu.Root;
export const DropdownMenuTrigger = Menu.Trigger;
export const DropdownMenuRadioGroup = Menu.RadioGroup;
export const DropdownMenuGroup = Menu.Group;

/**
 * The highlight follows `data-highlighted` and not `hover:`, so pointer and arrow keys mark a row
 * the same way. Icons without a `text-` class of their own get the secondary colour.
 */
const row =
  'relative flex min-h-[30px] w-full cursor-pointer items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none ' +
  'data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-background-secondary data-highlighted:shadow-none ' +
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg]:stroke-[1.75] [&_svg:not([class*='size-'])]:size-4 [&_svg:not([class*='text-'])]:text-text-secondary";

type DropdownMenuContentProps = WithClass<ComponentProps<typeof Menu.Popup>> &
  Placement & { positionerClassName?: string };

export function DropdownMenuContent({
  className,
  positionerClassName,
  align,
  alignOffset,
  side,
  sideOffset = 4,
  anchor,
  ...rest
}: DropdownMenuContentProps) {
  // A placement prop that was not given is left out instead of passed as undefined. The popup's
  // height limit and transform origin read variables that the positioner sets, so a menu too long
  // for the window scrolls.
  return (
    <Menu.Portal>
      <Menu.Positioner
        className={classes('ov-no-drag z-50 outline-none', positionerClassName)}
        sideOffset={sideOffset}
        collisionPadding={8}
        {...(align === undefined ? {} : { align })}
        {...(alignOffset === undefined ? {} : { alignOffset })}
        {...(side === undefined ? {} : { side })}
        {...(anchor === undefined ? {} : { anchor })}
      >
        <Menu.Popup
          data-slot="dropdown-menu-content"
          className={classes(
            'max-h-(--available-height) min-w-32 origin-(--transform-origin) overflow-y-auto rounded-[8px] border bg-background-primary p-1 text-text-primary shadow-lg outline-none',
            'transition-[opacity,scale,translate] duration-150 ease-out data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0',
            'data-[side=bottom]:data-starting-style:-translate-y-1 data-[side=top]:data-starting-style:translate-y-1',
            className,
          )}
          {...rest}
        />
      </Menu.Positioner>
    </Menu.Portal>
  );
}

type DropdownMenuItemProps = WithClass<ComponentProps<typeof Menu.Item>> & {
  /**
   * Lines the text up with radio items, which leave the same `pl-8` free for their mark.
   */
  inset?: boolean;
  variant?: 'default' | 'destructive';
};

export function DropdownMenuItem({
  className,
  inset,
  variant = 'default',
  ...rest
}: DropdownMenuItemProps) {
  // The destructive classes follow `row` and repeat its icon selector; with a plainer one the
  // icons would keep the secondary colour.
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      data-inset={inset}
      data-variant={variant}
      className={classes(
        row,
        inset && 'pl-8',
        variant === 'destructive' &&
          "text-text-danger data-highlighted:bg-background-danger/10 [&_svg:not([class*='text-'])]:text-text-danger",
        className,
      )}
      {...rest}
    />
  );
}

type DropdownMenuRadioItemProps = WithClass<ComponentProps<typeof Menu.RadioItem>> & {
  /** Marks the chosen item; a dot when not given. */
  indicator?: ReactNode;
};

export function DropdownMenuRadioItem({
  className,
  indicator = <span className="size-2 rounded-full bg-current" />,
  children,
  ...rest
}: DropdownMenuRadioItemProps) {
  // Base UI keeps a menu open after a radio choice unless told otherwise, hence `closeOnClick`.
  // The mark's box is there for unchosen items too: 8 px offset and 16 px width fit in the 32 px
  // of padding, so the text does not shift.
  return (
    <Menu.RadioItem
      data-slot="dropdown-menu-radio-item"
      closeOnClick
      className={classes(row, 'pl-8', className)}
      {...rest}
    >
      <span className="absolute left-2 grid size-4 place-items-center">
        <Menu.RadioItemIndicator className="grid place-items-center">
          {indicator}
        </Menu.RadioItemIndicator>
      </span>
      {children}
    </Menu.RadioItem>
  );
}

export function DropdownMenuSeparator() {
  // The negative margin cancels the popup's `p-1`, so the line runs from edge to edge.
  return <Menu.Separator className="-mx-1 my-1 h-px bg-border-primary" />;
}

/**
 * Belongs inside a `DropdownMenuGroup`, which it names for screen readers.
 */
export function DropdownMenuLabel({
  className,
  ...rest
}: WithClass<ComponentProps<typeof Menu.GroupLabel>>) {
  return (
    <Menu.GroupLabel
      className={classes('px-2 py-1 text-xs text-text-tertiary', className)}
      {...rest}
    />
  );
}

/** The keys that do the same as the item, at its right end. */
export function DropdownMenuShortcut({ className, ...rest }: ComponentProps<'kbd'>) {
  // Display only; the keys have to be bound elsewhere. `ml-auto` pushes it to the end of the flex
  // row.
  return (
    <kbd
      className={classes('ml-auto pl-4 font-sans text-xs text-text-tertiary', className)}
      {...rest}
    />
  );
}
