import { type RefObject, useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { formatExtensionName } from '../../shell/config/extensionNames.ts';
import { useIntl } from '../../shell/i18n.ts';
import { AnimatedMascot } from '../../shell/icons.tsx';
import { AppApproval } from './AppApproval.tsx';
import type { AppSetting } from './appConnection.ts';
import { FullscreenHeader, InlineControls, PipChrome, PipPlaceholder } from './AppControls.tsx';
import { appMessages } from './appMessages.ts';
import './apps.css';
import {
  type AppDisplay,
  changeDisplayMode,
  firstDisplay,
  hearApp,
  type McpAppDisplayMode,
} from './displayModes.ts';
import { McpAppFrame } from './McpAppFrame.tsx';
import { type PipGeometry, pipHome } from './pipGeometry.ts';
import { useAppFocus } from './useAppFocus.ts';
import { useAppPage } from './useAppPage.ts';
import { useHostContext } from './useHostContext.tsx';
import { usePipGeometry } from './usePipGeometry.ts';

/** A page that does not tell its height gets this one, and is scrolled. */
const UNTOLD_HEIGHT = 600;

interface McpAppRendererProps extends Pick<
  AppSetting,
  'sessionId' | 'extensionName' | 'resourceUri' | 'toolInput' | 'toolResult' | 'append'
> {
  toolName?: string;
  displayMode?: 'inline' | 'standalone';
  cachedHtml?: string | undefined;
}

/** Each app costs two frames, so those far up in a conversation wait until they are scrolled to. */
function useWasReached(slot: RefObject<HTMLElement | null>, isReached: boolean): boolean {
  const [wasReached, setReached] = useState(isReached);
  useEffect(() => {
    if (wasReached || !slot.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setReached(true),
      { root: slot.current.closest('.ov-conversation'), rootMargin: '600px' },
    );
    observer.observe(slot.current);
    return () => observer.disconnect();
  }, [slot, wasReached]);
  return wasReached;
}

function frameHeight({ activeMode, reportedHeight }: AppDisplay): number | undefined {
  if (activeMode === 'pip') return reportedHeight ?? UNTOLD_HEIGHT;
  return activeMode === 'inline' && !reportedHeight ? UNTOLD_HEIGHT : undefined;
}

function floatingAt({ x, y, width, height }: PipGeometry) {
  return { width, height, right: pipHome.right - x, bottom: pipHome.bottom - y };
}

function Loading() {
  return (
    <div aria-busy className="ov-app-loading">
      <AnimatedMascot cycleInterval={120} className="scale-200 opacity-30" />
    </div>
  );
}

/** Shows one app as long as it lives: give another resource another `key`. */
export function McpAppRenderer(props: McpAppRendererProps) {
  const { sessionId, extensionName, resourceUri, toolInput, toolResult, append } = props;
  const { displayMode = 'inline' } = props;
  const { formatMessage } = useIntl();
  const slot = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLDivElement>(null);
  const [display, setDisplay] = useState(() => firstDisplay(displayMode));
  const [crash, setCrash] = useState<{ cause: unknown }>();
  const wasReached = useWasReached(slot, displayMode === 'standalone');
  const { page, tool, failure } = useAppPage({
    ...props,
    sessionId: wasReached ? sessionId : null,
  });
  const error = crash ?? failure;
  const mode = error ? displayMode : display.activeMode;
  const pip = usePipGeometry(mode === 'pip', sessionId);
  const hostContext = useHostContext(area, display, tool);
  const onChange = (next: McpAppDisplayMode) =>
    setDisplay((shown) => changeDisplayMode(shown, next, performance.now()));
  useAppFocus(slot, mode, () => onChange('inline'));

  if (error) {
    const reason = getErrorMessage(error.cause, formatMessage(appMessages.failedToLoadResource));
    return (
      <p
        role="alert"
        className={`rounded-lg border border-border-danger px-3 py-2 text-sm wrap-anywhere text-text-danger ${mode === 'inline' ? 'my-3' : 'm-3'}`}
      >
        Failed to load MCP app: {reason}
      </p>
    );
  }
  const title =
    display.appTitle ||
    formatExtensionName(extensionName) ||
    formatMessage(appMessages.appFallbackTitle);
  const controls = { display, title, onChange };
  const hasBorder = page?.prefersBorder ?? true;
  return (
    <div
      ref={slot}
      className="ov-app"
      data-mode={mode}
      data-changed={display.changedAt !== undefined || undefined}
      data-border={hasBorder || undefined}
      style={{ height: display.inlineHeight + (hasBorder ? 2 : 0) }}
    >
      {mode === 'pip' && <PipPlaceholder {...controls} />}
      <section
        aria-label={title}
        className="ov-app-box ov-no-drag"
        style={mode === 'pip' ? floatingAt(pip.geometry) : undefined}
      >
        {mode === 'fullscreen' && <FullscreenHeader {...controls} />}
        {mode === 'pip' && <PipChrome {...controls} pip={pip} />}
        <div ref={area} className="ov-app-area">
          {page ? (
            <McpAppFrame
              {...{
                title,
                page,
                hostContext,
                sessionId,
                extensionName,
                resourceUri,
                toolInput,
                toolResult,
                append,
              }}
              height={frameHeight(display)}
              invalidUrlText={formatMessage(appMessages.invalidUrl)}
              noSandboxText={formatMessage(appMessages.failedToInitSandbox)}
              notKeptText={formatMessage(appMessages.notKept)}
              onHeard={(method, params) =>
                setDisplay((shown) => hearApp(shown, method, params, performance.now()))
              }
              onError={(cause) => {
                console.error('[MCP App Error]:', cause);
                setCrash({ cause });
              }}
            />
          ) : (
            wasReached && <Loading />
          )}
        </div>
        {mode === 'inline' && <InlineControls {...controls} />}
        {(mode === 'fullscreen' || mode === 'standalone') && sessionId && (
          <AppApproval sessionId={sessionId} />
        )}
      </section>
    </div>
  );
}
