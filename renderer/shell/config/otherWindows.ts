/** What every window keeps a copy of, although it is stored once. */
type Subject =
  | 'appSettings'
  | 'agentConfig'
  | 'extensions'
  | 'defaultModel'
  | 'billing'
  | 'recipes';

let channel: BroadcastChannel | undefined;
/** The window has one channel alone: over a second one it would hear itself. */
const windows = () => (channel ??= new BroadcastChannel('orvane-settings'));

/** Tells the other windows to read `subject` anew. No value travels. */
export function announceChange(subject: Subject): void {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
  windows().postMessage(subject);
}

/** Calls `read` when another window has changed `subject`; the returned function ends that. */
export function followOtherWindows(subject: Subject, read: () => Promise<unknown>): () => void {
  const hear = ({ data }: MessageEvent) => {
    if (data !== subject) return;
    read().catch((error: unknown) => console.warn(`Failed to read ${subject} anew:`, error));
  };
  windows().addEventListener('message', hear);
  return () => windows().removeEventListener('message', hear);
}
