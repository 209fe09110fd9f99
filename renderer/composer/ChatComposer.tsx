import {
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { isCloudProvider } from '../../shared/cloudModels.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import { useModelSwitchState } from '../agent/conversation/promptAttempts.ts';
import { useSettledSession } from '../agent/conversation/liveSession.ts';
import { ModelsBottomBar } from '../models/switching/ModelsBottomBar.tsx';
import { useModelAndProvider } from '../models/useModelAndProvider.ts';
import { classes } from '../shell/classes.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { recordUsageEvent } from '../shell/usageEvents.ts';
import { useSetView } from '../shell/navigation/useSetView.ts';
import { getDefaultWorkingDir } from '../shell/config/workingDir.ts';
import { useStore } from '../lib/store.ts';
import { AttachmentShelf, type ShelfItem } from './attachments/AttachmentShelf.tsx';
import type { DroppedFile } from './attachments/droppedFiles.ts';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import { ComposerBar } from './ChatCard.tsx';
import { ComposerAddMenu } from './ComposerAddMenu.tsx';
import { ContextMeter } from './context/ContextMeter.tsx';
import { CostTracker } from './context/CostTracker.tsx';
import { DictationBadge, DictationButton } from './dictation/DictationButton.tsx';
import { useComposerDictation } from './dictation/useComposerDictation.tsx';
import { useProblemReport } from './diagnostics/useProblemReport.tsx';
import { DraftField } from './input/DraftField.tsx';
import { type Draft, keptDraft } from './input/drafts.ts';
import { isLiveVoiceActivePhase, liveVoiceState } from './liveVoice/liveVoice.ts';
import { LiveVoiceControl } from './liveVoice/LiveVoiceControl.tsx';
import { Mentions, type MentionsHandle } from './mentions/Mentions.tsx';
import { GitBranchSwitcher } from './projects/GitBranchSwitcher.tsx';
import {
  attachmentProblem,
  type ComposerSubmission,
  type SubmitMessage,
} from './sending/messageAssembly.ts';
import { MessageQueue } from './sending/MessageQueue.tsx';
import { SelectionChip, TeamChip } from './pickers/SelectionChips.tsx';
import { ProjectFooter } from './projects/ProjectFooter.tsx';
import { keptSelections, type Selections } from './sending/keptSelections.ts';
import { SessionQuoteButton } from './references/SessionQuoteButton.tsx';
import { useKnowledgeConnection } from './references/useKnowledgeConnection.tsx';
import { RunControl } from './sending/RunControl.tsx';
import type { ComposerSelection } from './sending/selections.ts';
import { SendButton } from './sending/SendButton.tsx';
import { useAccessMode } from './access/useAccessMode.tsx';
import { useFileDrop } from './attachments/useFileDrop.ts';
import { useInputBrowsing } from './input/useInputBrowsing.ts';
import { useSelections } from './sending/useSelections.ts';
import { useSending } from './sending/useSending.ts';
import { cloudSessionContext } from './skills/skillSources.ts';
import { type ToolSwitchesHost, useToolSwitches } from './tools/useToolSwitches.tsx';
import { nativeVideoModel } from './video/videoFiles.ts';
import { VideoStatus } from './video/VideoStatus.tsx';
import { useTypeToFocus } from './input/useTypeToFocus.ts';
import { WorkingDirSwitcher } from './projects/WorkingDirSwitcher.tsx';

const messages = defineMessages({
  placeholder: {
    id: 'chatInput.placeholder',
    defaultMessage: 'What can I do for you today?',
  },
  removeImage: { id: 'chatInput.removeImage', defaultMessage: 'Remove image' },
  removeFile: { id: 'chatInput.removeFile', defaultMessage: 'Remove file' },
  processingDroppedFiles: {
    id: 'chatInput.processingDroppedFiles',
    defaultMessage: 'Processing dropped files...',
  },
  restartingSession: {
    id: 'chatInput.restartingSession',
    defaultMessage: 'Restarting session...',
  },
  typeMessage: { id: 'chatInput.typeMessage', defaultMessage: 'Type a message to send' },
  send: { id: 'chatInput.send', defaultMessage: 'Send' },
  waitingForCancellation: {
    id: 'chatInput.waitingForCancellation',
    defaultMessage: 'Waiting for cancellation to finish',
  },
});

export interface ChatComposerProps {
  /** Null for a chat that the first message creates. What a session is, the composer reads itself. */
  sessionId: string | null;
  /** Must answer whether the message was taken: only then does the composer let go of it. */
  handleSubmit: SubmitMessage;
  /** The user sent a message by hand: it should be in sight. */
  onSentNow?: () => void;
  chatState?: ChatState;
  activeRunId?: string | null;
  onStop?: () => void;
  onSteerQueuedMessage?: (submission: ComposerSubmission) => Promise<boolean>;
  /** A stopped turn still ends, or the connection is being made again. */
  queueProcessingBlocked?: boolean;
  /** Put into an empty composer, and taken out again when it changes before the user did. */
  initialValue?: string;
  placeholder?: string | undefined;
  /** Only the composer on the screen takes the focus. */
  composerActive?: boolean;
  /** Takes what other screens have left for the next chat. */
  takesPending?: boolean;
  /** Where the files of a chat without a session are kept. */
  homeName?: string;
  /** The text box. */
  inputRef?: Ref<HTMLTextAreaElement>;
  /** Where the text is kept; without it in the session's own draft. */
  draftRef?: Draft;
  /** Where the choices for the next message are kept; without it in the session's own place. */
  selectionDraftRef?: Selections;
  /** The skill that the home screen shows as its app. */
  appSkill?: { readonly item: ComposerSelection; readonly onRemove: () => void } | undefined;
  /** Gets the function by which the composer takes files that are dropped elsewhere on the page. */
  dropReceiver?: RefObject<((files: File[]) => void) | undefined>;
  /** A text to add as a quotation, once. */
  appendQuote?: string;
  onAppendQuoteConsumed?: () => void;
  /** The folder of a chat without a session. */
  workingDir?: string;
  /** The sidebar's group of a chat without a session. */
  accessGroupId?: string;
  onWorkingDirChange: (directory: string) => Promise<void>;
  /** Makes a chat to be spoken in, where there is none yet. */
  startVoice?: () => void;
  /** Stands in a strip under the card. */
  projectPicker?: ReactNode;
  /** The tools of the chat that comes next, and what is known of the connectors. */
  nextChat?:
    | Pick<
        ToolSwitchesHost,
        'currentConnectorStatus' | 'nextChatExtensionDraft' | 'onNextChatExtensionDraftChange'
      >
    | undefined;
}

/** Where people write to the agent. */
export function ChatComposer({
  sessionId,
  handleSubmit,
  onSentNow,
  chatState = 'idle',
  activeRunId = null,
  onStop = () => undefined,
  onSteerQueuedMessage,
  queueProcessingBlocked: isBlocked = false,
  initialValue = '',
  placeholder,
  composerActive = true,
  takesPending = true,
  homeName = 'home',
  inputRef,
  draftRef,
  selectionDraftRef,
  appSkill,
  dropReceiver: receiverRef,
  appendQuote = '',
  onAppendQuoteConsumed,
  workingDir = '',
  accessGroupId,
  onWorkingDirChange,
  startVoice,
  projectPicker,
  nextChat,
}: ChatComposerProps) {
  const { formatMessage } = useIntl();
  const input = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(inputRef, () => input.current!, []);
  const mentions = useRef<MentionsHandle>(null);
  const focusInput = () => input.current?.focus();

  const place = sessionId ?? homeName;
  const draft = draftRef ?? keptDraft(place);
  const browsing = useInputBrowsing(sessionId, draft);
  const { droppedFiles, addDroppedFiles, removeDroppedFile } = useFileDrop(place);
  const model = useSessionModel(sessionId);
  const snapshot = useSettledSession(place);
  const session = snapshot?.session;
  const directory = session?.working_dir ?? workingDir;
  const access = useAccessMode(sessionId, directory, accessGroupId);
  const isCloud = isCloudProvider(model.provider ?? '');
  const { selections, team, ...choice } = useSelections(
    selectionDraftRef ?? keptSelections(place),
    {
      sessionId,
      isActive: composerActive && takesPending,
      appSkillId: appSkill?.item.id,
      onPicked: () => requestAnimationFrame(focusInput),
    },
  );
  const expert = team ? undefined : selections.find((item) => item.expert);
  const skills = selections.filter((item) => !item.expert);
  /** The focus was on the chip that has gone. */
  const removing = (remove: () => void) => () => {
    remove();
    focusInput();
  };
  const knowledge = useKnowledgeConnection({
    sessionId,
    project: access.project,
    ask: access.policy.ask,
    focusInput,
  });
  const toolSwitches = useToolSwitches({
    sessionId,
    isActive: composerActive,
    ask: access.policy.ask,
    ...nextChat,
  });
  const videos = droppedFiles.flatMap(({ isVideo, source }) => (isVideo && source ? [source] : []));
  const videoModel = nativeVideoModel(model.provider, model.model, videos);
  // One microphone serves one purpose: whoever talks in another chat does not dictate here.
  const isCalling = useStore(liveVoiceState, ({ phase }) => isLiveVoiceActivePhase(phase));
  const isTalking = useStore(
    liveVoiceState,
    (voice) => isCalling && sessionId !== null && voice.sessionId === sessionId,
  );
  const isBusy = isTalking || chatState !== 'idle' || activeRunId !== null || model.isSwitching;
  const { queue, files, hasMessage, areFilesReady, submit, send, noteTyping } = useSending(
    place,
    draft,
    {
      sessionId,
      handleSubmit,
      onSentNow,
      chatState,
      onStop,
      onSteerQueuedMessage,
      isBusy,
      isBlocked,
      access,
      isCloud,
      videoModel,
      selections,
      clearSelections: choice.clear,
      knowledge: knowledge.target,
    },
    browsing.reset,
  );

  const { dictation, obstacle } = useComposerDictation({
    place,
    input,
    draft,
    onTyping: browsing.noteTyping,
    send,
  });

  const sendByKey = () => !obstacle && send();

  usePreset(draft, initialValue, browsing.reset);
  useQuote(draft, appendQuote, () => {
    browsing.noteTyping();
    onAppendQuoteConsumed?.();
    requestAnimationFrame(focusInput);
  });
  function insertText(text: string): void {
    if (!text.trim()) return;
    draft.set([draft.get(), text].filter(Boolean).join('\n'));
    browsing.noteTyping();
    requestAnimationFrame(focusInput);
  }
  const insertRequest = useEffectEvent(insertText);
  useEffect(
    () =>
      listenAppEvent(appEvents.TEAM_RETRY, (request) => {
        if (request.sessionId === sessionId) insertRequest(request.text);
      }),
    [sessionId],
  );
  useTypeToFocus(input, composerActive && !dictation.isRecording);
  useEffect(() => {
    if (composerActive) input.current?.focus();
  }, [composerActive]);
  useEffect(() => {
    if (receiverRef) receiverRef.current = (dropped) => void addDroppedFiles(dropped);
  });

  const problem = attachmentProblem(files);
  const isRestarting = chatState === 'restartingAgent';
  const isBeingCreated = sessionId === null && isBusy;
  const isLoading = chatState === 'loadingConversation';
  const hint =
    (isBlocked && formatMessage(messages.waitingForCancellation)) ||
    problem ||
    (!areFilesReady && formatMessage(messages.processingDroppedFiles)) ||
    obstacle ||
    (isRestarting && formatMessage(messages.restartingSession)) ||
    formatMessage(hasMessage ? messages.send : messages.typeMessage);

  return (
    <cloudSessionContext.Provider value={isCloud}>
      <div data-drop-zone="true" className="@container">
        <div className="px-3 pt-3 pb-2">
          {/* However much waits here, the text and the buttons under it stay in the window. */}
          <div className="-mx-1 -mt-2 max-h-[max(8rem,calc(100vh-27rem))] overflow-x-hidden overflow-y-auto px-1 pt-2">
            {queue && (
              <MessageQueue
                queue={queue}
                leaving={(act) => () => {
                  focusInput();
                  act();
                }}
              />
            )}
            {files.length > 0 && (
              <div className="mb-2">
                <FileShelf
                  files={files}
                  remove={(id) => {
                    removeDroppedFile(id);
                    focusInput();
                  }}
                />
              </div>
            )}
            <VideoStatus files={files} isNative={videoModel !== undefined} />
            {problem && (
              <p role="alert" className="mb-2 text-xs text-text-danger">
                {problem}
              </p>
            )}
            <SessionQuoteButton
              key={place}
              draft={draft}
              onChange={(text) => {
                draft.set(text);
                browsing.noteTyping();
                focusInput();
              }}
            />
            {(appSkill || skills.length > 0) && (
              <div className="mb-2 flex flex-wrap gap-1.5">
                {appSkill && (
                  <SelectionChip
                    item={appSkill.item}
                    remove={removing(() => {
                      // It may have been picked before the app was opened.
                      choice.remove(appSkill.item);
                      appSkill.onRemove();
                    })}
                  />
                )}
                {skills.map((item) => (
                  <SelectionChip
                    key={item.id}
                    item={item}
                    remove={removing(() => choice.remove(item))}
                  />
                ))}
              </div>
            )}
          </div>
          <div className="relative">
            <DraftField
              ref={input}
              draft={draft}
              readOnly={dictation.isRecording || isTalking}
              placeholder={
                isTalking
                  ? '正在实时语音，结束后可以继续输入'
                  : dictation.isRecording
                    ? ''
                    : (placeholder ?? formatMessage(messages.placeholder))
              }
              className={classes(
                files.length > 0 ? '' : projectPicker ? 'min-h-[90px]' : 'min-h-[76px]',
                // The badge would cover the last words.
                (dictation.isRecording || dictation.isTranscribing || dictation.hasFailed) &&
                  'pb-5',
              )}
              onTyping={() => {
                browsing.noteTyping();
                noteTyping();
              }}
              onEdited={() => mentions.current?.follow()}
              onFiles={(pasted) => void addDroppedFiles(pasted)}
              onEnter={sendByKey}
              answerKey={(event) => mentions.current?.answerKey(event) || browsing.answerKey(event)}
            />
            <DictationBadge dictation={dictation} />
          </div>
          {composerActive && (
            <Mentions
              ref={mentions}
              field={input}
              onSelectSkill={choice.add}
              onEnter={sendByKey}
              inlineSkills={access.policy.ask}
              workingDir={directory || getDefaultWorkingDir()}
              sessionId={sessionId}
            />
          )}
          <ComposerBar>
            <AddMenu
              sessionId={sessionId}
              directory={directory || (sessionId === null ? '' : getDefaultWorkingDir())}
              mode={access.mode}
              ask={access.policy.ask}
              toolSwitches={toolSwitches}
              insert={insertText}
              onKnowledge={knowledge.connect}
              onSelect={choice.add}
              onTeamPicked={() => requestAnimationFrame(focusInput)}
              onWorkingDirChange={onWorkingDirChange}
              onFiles={(chosen) => {
                void addDroppedFiles(chosen);
                focusInput();
              }}
            />
            {!projectPicker && access.access}
            {expert && (
              <SelectionChip item={expert} remove={removing(() => choice.remove(expert))} />
            )}
            {knowledge.chip}
            {knowledge.dialog}
            {team && <TeamChip team={team} remove={removing(choice.dropTeam)} />}
            <span className="min-w-0 flex-1" />
            {model.provider && model.model && !isCloudProvider(model.provider) && (
              <span className="hidden shrink-0 @[504px]:block">
                <CostTracker
                  inputTokens={snapshot?.tokenState.accumulatedInputTokens}
                  outputTokens={snapshot?.tokenState.accumulatedOutputTokens}
                  accumulatedCost={snapshot?.tokenState.accumulatedCost}
                  model={model.model}
                  provider={model.provider}
                />
              </span>
            )}
            <ContextMeter
              sessionId={sessionId}
              snapshot={snapshot}
              provider={model.provider}
              model={model.model}
              draft={draft}
              isIdle={chatState === 'idle'}
              compact={() => submit({ msg: '/compact', images: [] })}
            />
            <ModelsBottomBar
              sessionId={sessionId}
              routingPaused={isBusy || model.isWaiting}
              setView={useSetView()}
              sessionModel={model.model}
              sessionProvider={model.provider}
              latestInference={model.latestInference}
              onModelChanged={focusInput}
              sessionLoaded={session !== undefined}
              disabled={
                access.busy ||
                isTalking ||
                model.isSwitching ||
                isBlocked ||
                isBeingCreated ||
                isLoading ||
                isRestarting
              }
            />
            {!isCalling && <DictationButton dictation={dictation} onStopped={focusInput} />}
            {composerActive &&
              !dictation.isRecording &&
              (sessionId === null ? !isBusy && startVoice : session) && (
                <LiveVoiceControl
                  sessionId={sessionId}
                  situation={`${chatState} ${activeRunId} ${access.policy.approval}`}
                  composerEmpty={!hasMessage && files.length === 0}
                  ask={access.policy.ask}
                  startInNewChat={startVoice}
                />
              )}
            <RunControl
              sessionId={sessionId}
              runId={activeRunId}
              chatState={chatState}
              hasMessage={hasMessage}
              stop={() => {
                onStop();
                // The pressed button goes with the run.
                focusInput();
              }}
              sendButton={
                <SendButton
                  aria-label={formatMessage(messages.send)}
                  title={hint}
                  disabled={
                    !hasMessage ||
                    !areFilesReady ||
                    isBlocked ||
                    isRestarting ||
                    isBeingCreated ||
                    obstacle !== ''
                  }
                  onClick={() => {
                    send();
                    // The button may give way to another one; the user writes on.
                    focusInput();
                  }}
                />
              }
            />
          </ComposerBar>
        </div>
        {projectPicker && (
          <ProjectFooter>
            {projectPicker}
            {access.access}
          </ProjectFooter>
        )}
      </div>
    </cloudSessionContext.Provider>
  );
}

interface FileShelfProps {
  files: readonly DroppedFile[];
  /** Always for the same place. */
  remove: (id: string) => void;
}

/** The attached files. A file that has not changed keeps its item, and so its tile is not drawn anew. */
function FileShelf({ files, remove }: FileShelfProps) {
  const { formatMessage } = useIntl();
  const [items] = useState(() => new WeakMap<DroppedFile, ShelfItem>());
  function toItem(file: DroppedFile): ShelfItem {
    const { id, source, name, isImage, dataUrl, isLoading, error } = file;
    const item = items.get(file) ?? {
      key: id,
      source,
      name,
      url: dataUrl,
      loading: isLoading,
      error,
      onRemove: () => remove(id),
      removeLabel: formatMessage(isImage ? messages.removeImage : messages.removeFile),
    };
    items.set(file, item);
    return item;
  }
  return <AttachmentShelf items={files.map(toItem)} />;
}

/** The model that answers next: the one a waiting switch brings, the session's, else the default. */
function useSessionModel(sessionId: string | null) {
  const { currentModel, currentProvider } = useModelAndProvider();
  const snapshot = useSettledSession(sessionId ?? '');
  const { applying, pending } = useModelSwitchState(sessionId ?? undefined) ?? {};
  const session = snapshot?.session;
  const answer = snapshot?.messages.findLast(
    ({ role, metadata }) => role === 'assistant' && metadata.userVisible && metadata.inference,
  );
  return {
    model: pending?.target.name ?? session?.model_config?.model_name ?? currentModel,
    provider: pending?.target.provider ?? session?.provider_name ?? currentProvider,
    latestInference: answer?.metadata.inference ?? null,
    isSwitching: applying !== undefined,
    isWaiting: pending !== undefined,
  };
}

const DelegateDialog = atFirstUse(
  async () => (await import('./delegation/DelegateDialog.tsx')).DelegateDialog,
);

interface AddMenuProps {
  /** The chat is for questions only. */
  ask: boolean;
  /** Adds a text to the draft, on a line of its own. */
  insert: (text: string) => void;
  onSelect: (selection: ComposerSelection) => void;
  onTeamPicked: () => void;
  toolSwitches: ReturnType<typeof useToolSwitches>;
  sessionId: string | null;
  directory: string;
  mode: ReactNode;
  onKnowledge: (() => void) | undefined;
  onWorkingDirChange: (directory: string) => Promise<void>;
  onFiles: (files: File[]) => void;
}

function AddMenu({
  sessionId,
  directory,
  mode,
  ask,
  toolSwitches,
  insert,
  onSelect,
  onTeamPicked,
  onKnowledge,
  onWorkingDirChange,
  onFiles,
}: AddMenuProps) {
  const [isDelegating, setDelegating] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const problemReport = useProblemReport(sessionId);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        aria-label="本地文件"
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          // The same file may be chosen again.
          target.value = '';
          if (files.length === 0) return;
          recordUsageEvent('file');
          onFiles(files);
        }}
      />
      <ComposerAddMenu
        sessionId={sessionId}
        workingDir={directory}
        ask={ask}
        local={() => chooser.current?.click()}
        onInsert={insert}
        onKnowledge={onKnowledge}
        onFiles={onFiles}
        onSelect={onSelect}
        onTeamPicked={onTeamPicked}
        mode={mode}
        {...toolSwitches}
        delegate={() => setDelegating(true)}
        extras={
          <>
            <WorkingDirSwitcher
              sessionId={sessionId}
              workingDir={directory}
              onWorkingDirChange={onWorkingDirChange}
            />
            {directory && <GitBranchSwitcher dir={directory} />}
            {problemReport.entry}
          </>
        }
      />
      {problemReport.dialog}
      {isDelegating && (
        <DelegateDialog
          sessionId={sessionId}
          ask={ask}
          close={() => setDelegating(false)}
          insert={insert}
        />
      )}
    </>
  );
}

/** Puts a text into an empty draft and takes back the one before, unless the user changed it. */
function usePreset(draft: Draft, preset: string, reset: () => void): void {
  const shown = useRef('');
  const show = useEffectEvent((text: string) => {
    const current = draft.get();
    if (current.trim() && current !== shown.current) return;
    shown.current = text;
    if (current === text) return;
    draft.set(text);
    reset();
  });
  useEffect(() => show(preset), [draft, preset]);
}

function useQuote(draft: Draft, quote: string, onTaken: () => void): void {
  const append = useEffectEvent(() => {
    const lines = quote.split('\n').map((line) => `> ${line}`);
    draft.set(
      [draft.get(), lines.join('\n'), ''].filter((text, index) => text || index > 0).join('\n\n'),
    );
    onTaken();
  });
  useEffect(() => {
    if (quote) append();
  }, [quote]);
}
