import { classes } from '../classes.ts';
import { useIntl } from '../i18n.ts';
import { navigationItemLabel, type navigationItems } from './navigation.ts';
import { prefetchScreen } from './prefetch.ts';

interface NavigationItemButtonProps {
  item: (typeof navigationItems)[number];
  active: boolean;
  onClick: () => void;
}

export function NavigationItemButton({ item, active, onClick }: NavigationItemButtonProps) {
  const Icon = item.icon;
  const intl = useIntl();
  return (
    <button
      type="button"
      aria-current={active ? 'page' : undefined}
      onClick={onClick}
      {...prefetchScreen(item.path)}
      className={classes(
        'flex h-8 w-full items-center gap-2.5 rounded-md px-3 text-left text-sm',
        active ? 'bg-background-tertiary' : 'hover:bg-row-hover',
      )}
    >
      <Icon className="size-5 shrink-0 text-text-secondary" strokeWidth={1.5} aria-hidden />
      <span className="truncate">{navigationItemLabel(item, intl)}</span>
    </button>
  );
}
