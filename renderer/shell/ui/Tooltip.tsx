/*
 * Gives Base UI's tooltips their look and place. Root, trigger and provider pass through
 * unchanged, while TooltipContent bundles portal, positioner, popup and arrow, so callers write
 * only the text.
 */
import { Tooltip as BaseTooltip } from '@base-ui/react/tooltip';
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

export const Tooltip = BaseTooltip.Root;
export const TooltipTrigger = BaseTooltip.Trigger;
export const TooltipProvider = BaseTooltip.Provider;

/**
 * Side and align belong to the positioner and are picked from its props; what is left over goes to
 * the popup.
 */
type TooltipContentProps = Omit<ComponentProps<typeof BaseTooltip.Popup>, 'className'> &
  Pick<ComponentProps<typeof BaseTooltip.Positioner>, 'side' | 'align'> & {
    className?: string | undefined;
    /**
     * Extra distance in pixels, on top of the 6 kept for the arrow: 0 places the body 6 px away, 4
     * places it 10.
     */
    sideOffset?: number;
    arrowClassName?: string;
    /** Wins over the stacking level, for tooltips of what stands above dialogs. */
    positionerClassName?: string;
  };

export function TooltipContent({
  className,
  arrowClassName,
  positionerClassName,
  side = 'top',
  align = 'center',
  sideOffset = 0,
  children,
  ...rest
}: TooltipContentProps) {
  // The arrow is an 8 px square turned by 45 degrees and pushed 3 px over the edge, so its tip
  // reaches just under 5 px out and fits in the 6. `children` is taken out of the rest because the
  // arrow has to follow it inside the popup.
  return (
    <BaseTooltip.Portal>
      {/* The arrow stands between the element and the body, so the body keeps its distance. */}
      <BaseTooltip.Positioner
        className={classes('z-200', positionerClassName)}
        side={side}
        align={align}
        sideOffset={sideOffset + 6}
        collisionPadding={8}
      >
        <BaseTooltip.Popup
          data-slot="tooltip-content"
          className={classes(
            'max-w-xs origin-(--transform-origin) rounded-md bg-background-inverse px-2.5 py-[5px] text-xs text-balance text-text-inverse',
            'transition-[opacity,scale] duration-150 data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0 data-instant:duration-0',
            className,
          )}
          {...rest}
        >
          {children}
          <BaseTooltip.Arrow
            className={classes(
              'size-2 rotate-45 rounded-[1px] bg-background-inverse data-[side=bottom]:-top-[3px] data-[side=left]:-right-[3px] data-[side=right]:-left-[3px] data-[side=top]:-bottom-[3px]',
              arrowClassName,
            )}
          />
        </BaseTooltip.Popup>
      </BaseTooltip.Positioner>
    </BaseTooltip.Portal>
  );
}
