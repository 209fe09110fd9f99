/*
 * Draws the row of controls in the top left corner: a toggle for the navigation column, a button
 * for the session search, the filter menu and the brand. The chosen filter comes from the parent
 * as a prop and goes back through setFilter, so no copy of it is held here. Whether the column is
 * open, and how wide it is, come from the navigation context, which the toggle and the filter menu
 * also write to. The strip's own state is whether the search dialog is open.
 */
import { Check, ListFilter, PanelLeft, Search } from 'lucide-react';
import { useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { classes } from '../classes.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import { zIndexLayers } from '../ui/layers.ts';
import { type SessionFilter, sessionFilterLabels } from '../navigation/navigation.ts';
import { useNavigationContext } from '../navigation/NavigationContext.tsx';
import { useWindowButtons } from '../navigation/useWindowButtons.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../ui/DropdownMenu.tsx';
import { IconButton } from '../ui/IconButton.tsx';
import { appIconUrl } from '../ui/images.tsx';
import { screens } from './screens.tsx';

const appLayoutMessages = defineMessages({
  open: { id: 'appLayout.openNavigation', defaultMessage: 'Open navigation' },
  collapse: { id: 'appLayout.collapseNavigation', defaultMessage: 'Collapse navigation' },
});

/**
 * Column width in pixels from which the name and version join the icon: at 175 they show, at 174
 * the icon stands alone.
 */
const BRAND_TEXT_WIDTH = 175;
/**
 * The menu lists the filters in this order, and one that is missing here cannot be chosen even if
 * the type allows it.
 */
const filters: readonly SessionFilter[] = ['all', 'pinned', 'today', 'week'];

interface FilterProps {
  filter: SessionFilter;
  setFilter: (filter: SessionFilter) => void;
}

function FilterMenu({ filter, setFilter }: FilterProps) {
  const { setIsNavExpanded } = useNavigationContext();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        render={
          <IconButton
            label="筛选"
            className={classes(filter !== 'all' && 'text-accent-ink hover:text-accent-ink')}
          />
        }
      >
        <ListFilter aria-hidden />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" positionerClassName="z-9999">
        <DropdownMenuRadioGroup
          value={filter}
          onValueChange={(chosen: SessionFilter) => {
            setFilter(chosen);
            // The filtered list sits inside the column, so with the column closed the choice would
            // have no visible effect.
            setIsNavExpanded(true);
          }}
        >
          {filters.map((key) => (
            <DropdownMenuRadioItem key={key} value={key} indicator={<Check aria-hidden />}>
              {sessionFilterLabels[key]}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * Closed, the small icon is one more item in the row. Open, a larger icon is fixed at its own
 * place below and leaves the row's flow.
 */
function Brand() {
  const { isNavExpanded, navWidth } = useNavigationContext();
  // Asked on mount and then kept: a drag of the column renders this again for each new width, and
  // the bridge need not be called each time.
  const [version] = useState(() => desktopBridge.getVersion());
  const icon = (
    <img
      data-testid="orvane-brand"
      src={appIconUrl}
      alt={isNavExpanded ? '' : 'Orvane'}
      draggable={false}
      className={isNavExpanded ? 'size-8' : 'ml-1.5 size-5'}
    />
  );
  if (!isNavExpanded) return icon;
  return (
    <div className="fixed top-10 left-5 flex items-center gap-2.5 whitespace-nowrap">
      {icon}
      {navWidth >= BRAND_TEXT_WIDTH && (
        <div>
          <b className="block text-sm leading-4">Orvane</b>
          <small className="block text-[11px] leading-3.5 text-text-secondary">{version}</small>
        </div>
      )}
    </div>
  );
}

/** The controls over the top left corner of the window. */
export function HeaderStrip({ filter, setFilter }: FilterProps) {
  const { formatMessage } = useIntl();
  const { isNavExpanded, setIsNavExpanded } = useNavigationContext();
  // The dialog is mounted only while this is true, so each opening begins with fresh component
  // state.
  const [isSearching, setSearching] = useState(false);
  const clearsButtons = useWindowButtons();
  return (
    <header
      className={classes(
        'ov-no-drag absolute flex h-8 items-center gap-0.5',
        clearsButtons ? 'top-3.5 left-24' : 'top-0 left-2',
      )}
      style={{ zIndex: zIndexLayers.HEADER }}
    >
      <IconButton
        label={formatMessage(isNavExpanded ? appLayoutMessages.collapse : appLayoutMessages.open)}
        aria-expanded={isNavExpanded}
        className="aria-expanded:bg-transparent aria-expanded:text-text-secondary aria-expanded:hover:bg-background-tertiary"
        onClick={() => setIsNavExpanded(!isNavExpanded)}
      >
        <PanelLeft aria-hidden />
      </IconButton>
      <IconButton label="搜索会话" onClick={() => setSearching(true)}>
        <Search aria-hidden />
      </IconButton>
      <FilterMenu filter={filter} setFilter={setFilter} />
      <Brand />
      {isSearching && <screens.QuickSessionSearchDialog close={() => setSearching(false)} />}
    </header>
  );
}
