import { useEffect, useEffectEvent, useRef } from 'react';
import { AppConnection, type AppSetting } from './appConnection.ts';

interface McpAppFrameProps extends AppSetting {
  title: string;
  /** Without a height the frame fills what is around it. */
  height: number | undefined;
}

/** A frame that is moved in the page loads anew, so this one keeps its place in every mode. */
export function McpAppFrame({ title, height, ...setting }: McpAppFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const connection = useRef<AppConnection>(null);
  const connect = useEffectEvent(
    (element: HTMLIFrameElement) => new AppConnection(element, setting),
  );
  useEffect(() => {
    const opened = frame.current && connect(frame.current);
    connection.current = opened;
    return () => opened?.close();
  }, []);
  useEffect(() => connection.current?.update(setting));
  return (
    <iframe
      ref={frame}
      title={title}
      // The page in this frame opens the dialog for printing; the app within it may open none.
      // oxlint-disable-next-line react/iframe-missing-sandbox -- it is not this page's origin that it keeps
      sandbox="allow-scripts allow-same-origin allow-forms allow-modals"
      className="block size-full min-h-full"
      style={{ height }}
    />
  );
}
