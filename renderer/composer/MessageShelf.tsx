import { DroppedFilesShelf } from './attachments/DroppedFilesShelf.tsx';
import { useFileDrop } from './attachments/useFileDrop.ts';
import { keptDraft } from './input/drafts.ts';
import { type AppSkill, SkillChips } from './pickers/ChosenChips.tsx';
import { SessionQuoteButton } from './references/SessionQuoteButton.tsx';
import { attachmentProblem } from './sending/messageAssembly.ts';
import { MessageQueue } from './sending/MessageQueue.tsx';
import { keptQueue } from './sending/sendQueue.ts';
import { useSessionModel } from './sending/useSessionModel.ts';
import { nativeVideoModelOf } from './video/videoFiles.ts';
import { VideoStatus } from './video/VideoStatus.tsx';

interface MessageShelfProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
  /** Where the text, the files and the choices are kept. */
  place: string;
  appSkill: AppSkill | undefined;
  /** Called when what had the focus is gone. */
  focusInput: () => void;
}

/** What stands above the text: the messages that wait, and what the next one takes along. */
export function MessageShelf({ sessionId, place, appSkill, focusInput }: MessageShelfProps) {
  const draft = keptDraft(place);
  const { droppedFiles: files } = useFileDrop(place);
  const { model, provider } = useSessionModel(sessionId);
  const problem = attachmentProblem(files);
  return (
    // However much waits here, the text and the buttons under it stay in the window.
    <div className="-mx-1 max-h-[max(8rem,calc(100vh-27rem))] overflow-x-hidden overflow-y-auto px-1 pt-2">
      {sessionId !== null && (
        <MessageQueue
          queue={keptQueue(sessionId)}
          leaving={(act) => () => {
            focusInput();
            act();
          }}
        />
      )}
      <DroppedFilesShelf place={place} onRemoved={focusInput} />
      <VideoStatus
        files={files}
        isNative={nativeVideoModelOf(provider, model, files) !== undefined}
      />
      {problem && (
        <p role="alert" className="mb-2 text-xs text-text-danger">
          {problem}
        </p>
      )}
      <SessionQuoteButton
        key={place}
        draft={draft}
        onChange={(text) => {
          draft.write(text);
          focusInput();
        }}
      />
      <SkillChips place={place} appSkill={appSkill} onRemoved={focusInput} />
    </div>
  );
}
