import { useEffect, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';

/** True while macOS draws the window's buttons over the page. */
export function useWindowButtons(): boolean {
  const isMac = (desktopBridge.platform || 'darwin') === 'darwin';
  const [isFullScreen, setFullScreen] = useState(false);
  useEffect(() => {
    if (!isMac) return;
    void desktopBridge.getIsFullScreen().then(setFullScreen, () => undefined);
    return desktopBridge.on('fullscreen-change', (_event, shown) => setFullScreen(shown));
  }, [isMac]);
  return isMac && !isFullScreen;
}
