/*
 * Wraps the Base UI popover in the look of the application. Root, trigger and close button pass
 * through unchanged, while `PopoverContent` nests portal, positioner and popup so that callers
 * write one element.
 */
import { Popover as BasePopover } from '@base-ui/react/popover';
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

export const Popover = BasePopover.Root;
export const PopoverTrigger = BasePopover.Trigger;
export const PopoverClose = BasePopover.Close;

/**
 * The popup's own properties plus four that belong to the positioner. `className` is narrowed to a
 * string because it is merged with the fixed classes.
 */
type PopoverContentProps = Omit<ComponentProps<typeof BasePopover.Popup>, 'className'> &
  Pick<
    ComponentProps<typeof BasePopover.Positioner>,
    'side' | 'align' | 'sideOffset' | 'collisionPadding'
  > & {
    className?: string | undefined;
  };

/**
 * The four placement properties go to the positioner, everything else to the popup, which scrolls
 * when its content exceeds the available height.
 */
export function PopoverContent({
  className,
  side = 'bottom',
  align = 'center',
  sideOffset = 4,
  collisionPadding = 8,
  ...rest
}: PopoverContentProps) {
  return (
    <BasePopover.Portal>
      <BasePopover.Positioner
        className="ov-no-drag z-50"
        side={side}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
      >
        <BasePopover.Popup
          data-slot="popover-content"
          className={classes(
            'max-h-(--available-height) origin-(--transform-origin) overflow-y-auto rounded-lg border bg-background-primary p-3 text-sm text-text-primary shadow-lg outline-none',
            'transition-[opacity,scale] duration-150 ease-out data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0',
            className,
          )}
          {...rest}
        />
      </BasePopover.Positioner>
    </BasePopover.Portal>
  );
}
