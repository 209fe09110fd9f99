import type { McpUiHostContext } from '@modelcontextprotocol/ext-apps/app-bridge';
import { type RefObject, useLayoutEffect, useState } from 'react';
import { useTheme } from '../../shell/theme/ThemeProvider.tsx';
import type { McpAppToolInfo } from './appResource.ts';
import { type AppDisplay, availableModes, containerDimensionsFor } from './displayModes.ts';

const device = {
  locale: navigator.language,
  timeZone: new Intl.DateTimeFormat().resolvedOptions().timeZone,
  userAgent: navigator.userAgent,
  platform: 'desktop',
  deviceCapabilities: {
    touch: navigator.maxTouchPoints > 0,
    hover: matchMedia('(hover: hover)').matches,
  },
  safeAreaInsets: { top: 0, right: 0, bottom: 0, left: 0 },
};

/** What an app is told about where it is shown; `area` is the room that it has. */
export function useHostContext(
  area: RefObject<HTMLElement | null>,
  display: AppDisplay,
  tool: McpAppToolInfo | undefined,
): McpUiHostContext {
  const { resolvedTheme, mcpHostStyles } = useTheme();
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const element = area.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      // A chat that is out of sight has no size; its apps keep theirs.
      if (element.clientWidth > 0)
        setSize({ width: element.clientWidth, height: element.clientHeight });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [area]);
  const containerDimensions = containerDimensionsFor(display.activeMode, width, height);
  // The library's types know no window of an app's own.
  return {
    ...device,
    ...(tool && { toolInfo: { tool } }),
    ...(containerDimensions && { containerDimensions }),
    theme: resolvedTheme,
    styles: mcpHostStyles,
    displayMode: display.activeMode,
    availableDisplayModes: availableModes(display),
  } as McpUiHostContext;
}
