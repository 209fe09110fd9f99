import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';

/** Tells the core while a task runs in this window. Returns the function that ends that. */
export function reportRunningTasks(): () => void {
  const running = new Set<string>();
  const note = (sessionId: string, isRunning: boolean) => {
    const wasWorking = running.size > 0;
    if (isRunning) running.add(sessionId);
    else running.delete(sessionId);
    const isWorking = running.size > 0;
    if (isWorking !== wasWorking) desktopBridge.reportWorking(isWorking);
  };
  const stops = [
    listenAppEvent(appEvents.SESSION_STATUS_UPDATE, ({ sessionId, streamState }) =>
      note(sessionId, streamState === 'streaming'),
    ),
    listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => note(sessionId, false)),
  ];
  return () => stops.forEach((stop) => stop());
}
