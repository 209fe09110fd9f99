import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { ToolApprovalCard } from '../decisions/ToolApprovalCard.tsx';

/** An app that fills the window hides the place where its tool calls are asked about, or has none. */
export function AppApproval({ sessionId }: { sessionId: string }) {
  const messages = useSettledSession(sessionId)?.messages ?? [];
  return (
    <div className="absolute inset-x-3 bottom-3 mx-auto flex max-h-[calc(100%-72px)] max-w-[760px] flex-col overflow-hidden rounded-xl border bg-background-primary shadow-lg *:border-b-0 empty:hidden">
      <ToolApprovalCard messages={messages} sessionId={sessionId} />
    </div>
  );
}
