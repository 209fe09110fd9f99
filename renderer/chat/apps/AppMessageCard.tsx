/*
 * Shows the text that an extension's page wants to send in a session and passes the user's choice
 * back to the waiting request. The requests come from a shared store, and the card renders nothing
 * while none belongs to its session.
 */
import { MessageSquareShare } from 'lucide-react';
import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';
import { useStore } from '../../lib/store.ts';
import { formatExtensionName } from '../../shell/config/extensionNames.ts';
import { ApprovalDetail } from '../decisions/ApprovalDetail.tsx';
import { NumberedChoices } from '../decisions/NumberedChoices.tsx';
import { appMessageRequests } from './messagesOfApps.ts';

/**
 * The order matters: the answer is yes for index 0 and no for any other, so a new choice must not
 * be put first.
 */
const choices = [{ label: '发送' }, { label: '不发送' }];

/** Asks whether an app may speak in the user's name. */
export function AppMessageCard({ sessionId, isBusy }: { sessionId: string; isBusy: boolean }) {
  // Only the first request of this session is shown. Further ones wait in the store until it is
  // gone from there.
  const request = useStore(appMessageRequests, (requests) =>
    requests.find((open) => open.sessionId === sessionId),
  );
  if (!request) return null;
  return (
    <section
      aria-label="应用消息"
      className="flex min-h-0 flex-col overflow-y-auto border-b bg-attention px-3 pt-2.5 pb-2 text-sm"
    >
      <header className="flex min-h-6 shrink-0 items-center gap-2">
        <MessageSquareShare
          aria-hidden
          className="size-4 shrink-0 text-text-warning"
          strokeWidth={1.75}
        />
        <b className="min-w-0 wrap-anywhere">
          扩展「{showHiddenCharacters(formatExtensionName(request.extensionName), '')}
          」的页面想以你的名义发送消息
        </b>
      </header>
      <ApprovalDetail>
        <p className="wrap-anywhere whitespace-pre-wrap">
          {showHiddenCharacters(request.text, '')}
        </p>
      </ApprovalDetail>
      <NumberedChoices
        label="选择是否发送"
        choices={choices}
        disabled={isBusy}
        onChoose={(index) => request.answer(index === 0)}
      />
    </section>
  );
}
