import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
} from 'react';
import { storeIfRoom } from '../../lib/localTexts.ts';

const EXPANDED_KEY = 'navigation_expanded';
const WIDTH_KEY = 'navigation_width';
const NAV_WIDTH = 280;
const NARROWEST = 160;
const WIDEST = 400;
const NARROW_WINDOW_WIDTH = 700;
const NO_ROOM_FOR_THREE_COLUMNS = '(width < 1120px)';

interface NavigationContextValue {
  isNavExpanded: boolean;
  setIsNavExpanded: (expanded: boolean) => void;
  /** The width in pixels, while the sidebar is open. */
  navWidth: number;
  setNavWidth: (width: number) => void;
  /** Closes the sidebar for now: the user may open it again, and their stored choice stays. */
  setSteppedAside: (isAside: boolean) => void;
  hasMovedByItself: boolean;
}

const NavigationContext = createContext<NavigationContextValue | null>(null);

export function useOptionalNavigationContext(): NavigationContextValue | null {
  return useContext(NavigationContext);
}

export function useNavigationContext(): NavigationContextValue {
  const value = useContext(NavigationContext);
  if (!value) throw new Error('useNavigationContext must be used within NavigationProvider');
  return value;
}

/** In a small window the sidebar gives way while a third column is shown. */
export function useRoomForThirdColumn(isShown: boolean): void {
  const setSteppedAside = useOptionalNavigationContext()?.setSteppedAside;
  useEffect(() => {
    if (!isShown || !setSteppedAside) return;
    const query = matchMedia(NO_ROOM_FOR_THREE_COLUMNS);
    const follow = () => setSteppedAside(query.matches);
    follow();
    query.addEventListener('change', follow);
    return () => {
      query.removeEventListener('change', follow);
      setSteppedAside(false);
    };
  }, [isShown, setSteppedAside]);
}

function readStoredWidth(): number {
  const width = Number.parseInt(localStorage.getItem(WIDTH_KEY) ?? '', 10);
  return width >= NARROWEST && width <= WIDEST ? width : NAV_WIDTH;
}

/** Whether the sidebar is open, and how wide; both survive a restart. */
export function NavigationProvider({ children }: { children: ReactNode }) {
  const [isWanted, setWanted] = useState(() => localStorage.getItem(EXPANDED_KEY) !== 'false');
  // Undefined since the user's own last choice.
  const [isAside, setSteppedAside] = useState<boolean>();
  const hasMovedByItself = isAside !== undefined;
  const isNavExpanded = isWanted && !isAside;
  const [navWidth, setWidth] = useState(readStoredWidth);

  const actions = useMemo(
    () => ({
      setSteppedAside,
      setIsNavExpanded: (expanded: boolean) => {
        setWanted(expanded);
        setSteppedAside(undefined);
        storeIfRoom(EXPANDED_KEY, String(expanded));
      },
      setNavWidth: (wanted: number) => {
        const width = Math.round(Math.min(WIDEST, Math.max(NARROWEST, wanted)));
        setWidth(width);
        storeIfRoom(WIDTH_KEY, String(width));
      },
    }),
    [],
  );

  const toggle = useEffectEvent(() => actions.setIsNavExpanded(!isNavExpanded));
  useEffect(() => window.desktopBridge?.on('toggle-navigation', () => toggle()), []);

  const collapse = useEffectEvent(() => {
    if (isWanted) actions.setIsNavExpanded(false);
  });
  useEffect(() => {
    let isNarrow = false;
    const followWidth = () => {
      const wasNarrow = isNarrow;
      isNarrow = window.innerWidth < NARROW_WINDOW_WIDTH;
      if (isNarrow && !wasNarrow) collapse();
    };
    followWidth();
    window.addEventListener('resize', followWidth);
    return () => window.removeEventListener('resize', followWidth);
  }, []);

  const value = useMemo(
    () => ({ isNavExpanded, hasMovedByItself, navWidth, ...actions }),
    [isNavExpanded, hasMovedByItself, navWidth, actions],
  );
  return <NavigationContext value={value}>{children}</NavigationContext>;
}
