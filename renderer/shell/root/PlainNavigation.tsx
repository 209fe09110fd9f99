import { useLocation, useNavigate } from 'react-router';
import { navigationItems, settingsNavItem } from '../navigation.ts';
import { NavigationItemButton } from '../NavigationItemButton.tsx';

/** The ways to the screens, until the panel that also lists the sessions is built. */
export function PlainNavigation() {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  return (
    <nav className="px-2 pb-2">
      {[...navigationItems, settingsNavItem].map((item) => (
        <NavigationItemButton
          key={item.id}
          item={item}
          active={item.path === pathname}
          onClick={() => void navigate(item.path)}
        />
      ))}
    </nav>
  );
}
