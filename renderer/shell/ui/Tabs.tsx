/*
 * Gives Base UI's tabs the look of a bar with raised buttons. Root and panel pass through as they
 * are; list and trigger add classes. Which tab is active is Base UI's matter, and it ties a
 * trigger to its panel by their equal `value`.
 */
import { Tabs as BaseTabs } from '@base-ui/react/tabs';
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

/**
 * Base UI also accepts a function as className; this narrows it to the plain string that is joined
 * here.
 */
type WithClass<Props> = Omit<Props, 'className'> & { className?: string | undefined };

export const Tabs = BaseTabs.Root;
export const TabsContent = BaseTabs.Panel;

export function TabsList({ className, ...rest }: WithClass<ComponentProps<typeof BaseTabs.List>>) {
  return (
    <BaseTabs.List
      data-slot="tabs-list"
      className={classes(
        'inline-flex gap-0.5 rounded-[8px] bg-background-tertiary p-0.5 text-sm',
        className,
      )}
      {...rest}
    />
  );
}

export function TabsTrigger({
  className,
  ...rest
}: WithClass<ComponentProps<typeof BaseTabs.Tab>>) {
  // The raised look hangs on data-active, which Base UI sets on the chosen tab.
  return (
    <BaseTabs.Tab
      data-slot="tabs-trigger"
      className={classes(
        'h-[30px] flex-1 cursor-pointer rounded-md px-3 whitespace-nowrap text-text-secondary hover:text-text-primary',
        'data-active:bg-background-primary data-active:text-text-primary data-active:shadow-sm data-disabled:pointer-events-none data-disabled:opacity-50',
        className,
      )}
      {...rest}
    />
  );
}
