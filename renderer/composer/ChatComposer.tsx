import {
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import { isCloudProvider } from '../../shared/cloudModels.ts';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { useSettledSession } from '../agent/conversation/liveSession.ts';
import { useStore } from '../lib/store.ts';
import { getDefaultWorkingDir } from '../shell/config/workingDir.ts';
import { useAccessMode } from './access/useAccessMode.tsx';
import { attachFiles } from './attachments/useFileDrop.ts';
import { ComposerBar } from './ChatCard.tsx';
import { ChatAddMenu, type NextChatTools } from './ChatAddMenu.tsx';
import { ContextMeter } from './context/ContextMeter.tsx';
import { ComposerCost } from './context/CostTracker.tsx';
import { DictationButton } from './dictation/DictationButton.tsx';
import { useComposerDictation } from './dictation/useComposerDictation.tsx';
import { addLine, type Draft, keptDraft } from './input/drafts.ts';
import { MessageField } from './input/MessageField.tsx';
import { useInputBrowsing } from './input/useInputBrowsing.ts';
import { useTypeToFocus } from './input/useTypeToFocus.ts';
import { isLiveVoiceActivePhase, liveVoiceState } from './liveVoice/liveVoice.ts';
import { LiveVoiceControl } from './liveVoice/LiveVoiceControl.tsx';
import { Mentions, type MentionsHandle } from './mentions/Mentions.tsx';
import { type AppSkill, ChatTeamChip, ExpertChip } from './pickers/ChosenChips.tsx';
import { ProjectFooter } from './projects/ProjectFooter.tsx';
import { useKnowledgeConnection } from './references/useKnowledgeConnection.tsx';
import type { ComposerSubmission, SubmitMessage } from './sending/messageAssembly.ts';
import { MessageShelf } from './MessageShelf.tsx';
import { ModelControl } from './sending/ModelControl.tsx';
import { RunControl } from './sending/RunControl.tsx';
import { useSelections } from './sending/useSelections.ts';
import { useSending } from './sending/useSending.ts';
import { useSessionModel } from './sending/useSessionModel.ts';
import { cloudSessionContext } from './skills/skillSources.ts';

/** What a home screen knows of the chat that its first message creates. */
export interface NewChat {
  /** Names the place where the text, the files and the choices are kept. */
  readonly place: string;
  readonly folder: string;
  readonly chooseFolder: (directory: string) => void;
  /** The group of the sidebar. */
  readonly groupId: string;
  readonly appSkill: AppSkill | undefined;
  readonly placeholder: string | undefined;
  /** Undefined where the chat's tools are fixed. */
  readonly tools: NextChatTools | undefined;
  /** Takes what other screens have left for the next chat. */
  readonly takesPending: boolean;
  /** Makes a chat to be spoken in. */
  readonly startVoice: () => void;
  /** Stands in a strip under the card. */
  readonly projectPicker: ReactNode;
}

type ChatComposerProps = {
  /** Must answer whether the message was taken: only then does the composer let go of it. */
  handleSubmit: SubmitMessage;
  onSteerQueuedMessage?: (submission: ComposerSubmission) => Promise<boolean>;
  /** The user sent a message by hand: it should be in sight. */
  onSentNow?: () => void;
  /**
   * What a link, a workflow or another screen offers. It is put into an empty composer, and taken out
   * again when it changes before the user did.
   */
  offered?: Pick<ComposerSubmission, 'msg' | 'foreign'> | undefined;
  /** Only the composer on the screen takes the focus. */
  composerActive?: boolean;
  inputRef: Ref<HTMLTextAreaElement>;
} & ({ sessionId: string; newChat?: undefined } | { sessionId: null; newChat: NewChat });

/** Where people write to the agent. What goes on in the chat, its parts read themselves. */
export function ChatComposer({
  sessionId,
  newChat,
  handleSubmit,
  onSteerQueuedMessage,
  onSentNow,
  offered,
  composerActive = true,
  inputRef,
}: ChatComposerProps) {
  const input = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(inputRef, () => input.current!, []);
  const message = useRef<HTMLDivElement>(null);
  const mentions = useRef<MentionsHandle>(null);
  const focusInput = () => input.current?.focus();
  const focusSoon = () => requestAnimationFrame(focusInput);

  const place = sessionId ?? newChat.place;
  const draft = keptDraft(place);
  const browsing = useInputBrowsing(sessionId, draft);
  const session = useSettledSession(sessionId ?? '')?.session;
  const directory = session?.working_dir ?? newChat?.folder ?? '';
  const isCloud = isCloudProvider(useSessionModel(sessionId).provider ?? '');
  const access = useAccessMode(sessionId, directory, newChat?.groupId);
  const { policy, project } = access;
  const { ask } = policy;
  const knowledge = useKnowledgeConnection({ sessionId, project, ask, focusInput });
  const appSkill = newChat?.appSkill;
  const select = useSelections(place, {
    sessionId,
    isActive: composerActive && newChat?.takesPending !== false,
    appSkillId: appSkill?.item.id,
    onPicked: focusSoon,
  });
  const sending = useSending(
    place,
    {
      sessionId,
      handleSubmit,
      onSentNow,
      onSteerQueuedMessage,
      access,
      appSkillId: appSkill?.item.id,
      knowledge: knowledge.target,
    },
    browsing.reset,
  );
  const { send } = sending;
  const { dictation, obstacle } = useComposerDictation({ place, input, send });
  const sendByKey = () => !obstacle && send();
  // One microphone serves one purpose: whoever talks in another chat does not dictate here.
  const isCalling = useStore(liveVoiceState, ({ phase }) => isLiveVoiceActivePhase(phase));

  usePreset(draft, offered?.msg ?? '', offered?.foreign === true, browsing.reset);
  function insertText(text: string): void {
    if (!text.trim()) return;
    addLine(draft, text);
    focusSoon();
  }
  const insertRequest = useEffectEvent(insertText);
  useEffect(
    () =>
      listenAppEvent(appEvents.TEAM_RETRY, (request) => {
        if (request.sessionId !== sessionId) return;
        insertRequest(request.text);
        // The model has named the job and its task.
        draft.isForeign.set(true);
      }),
    [sessionId, draft],
  );
  useTypeToFocus(input, composerActive && !dictation.isRecording);
  // The focus comes before the first picture: whoever starts to write at once would lose keys.
  useLayoutEffect(() => {
    if (composerActive) input.current?.focus();
  }, [composerActive]);

  const projectPicker = newChat?.projectPicker;
  return (
    <cloudSessionContext.Provider value={isCloud}>
      <div data-drop-zone="true" className="ov-written-part @container flex flex-col">
        <div className="flex min-h-0 flex-col px-3 pt-3 pb-2">
          <div ref={message} className="-mt-2 flex min-h-0 flex-col">
            <MessageShelf
              sessionId={sessionId}
              place={place}
              appSkill={appSkill}
              focusInput={focusInput}
            />
            <MessageField
              ref={input}
              sessionId={sessionId}
              place={place}
              dictation={dictation}
              placeholder={newChat?.placeholder}
              isHigh={Boolean(projectPicker)}
              onTyping={sending.noteTyping}
              onEdited={() => mentions.current?.follow()}
              onEnter={sendByKey}
              answerKey={(event) => mentions.current?.answerKey(event) || browsing.answerKey(event)}
            />
          </div>
          {composerActive && (
            <Mentions
              ref={mentions}
              field={input}
              frame={message}
              onSelectSkill={select}
              onEnter={sendByKey}
              inlineSkills={ask}
              workingDir={directory || getDefaultWorkingDir()}
              sessionId={sessionId}
            />
          )}
          <ComposerBar>
            <ChatAddMenu
              sessionId={sessionId}
              isActive={composerActive}
              ask={ask}
              mode={access.mode}
              directory={directory || (sessionId === null ? '' : getDefaultWorkingDir())}
              chooseFolder={newChat?.chooseFolder}
              nextChatTools={newChat?.tools}
              insert={insertText}
              onFiles={(chosen) => {
                void attachFiles(place, chosen);
                focusInput();
              }}
              onSelect={select}
              onTeamPicked={focusSoon}
              onKnowledge={knowledge.connect}
            />
            {!projectPicker && access.access}
            <ExpertChip sessionId={sessionId} place={place} onRemoved={focusInput} />
            {knowledge.chip}
            {knowledge.dialog}
            <ChatTeamChip sessionId={sessionId} onRemoved={focusInput} />
            <span className="min-w-0 flex-1" />
            <ComposerCost sessionId={sessionId} />
            <ContextMeter
              sessionId={sessionId}
              draft={draft}
              compact={() => sending.submit({ msg: '/compact', images: [] })}
            />
            <ModelControl
              sessionId={sessionId}
              isLocked={access.busy}
              onModelChanged={focusInput}
            />
            {!isCalling && <DictationButton dictation={dictation} onStopped={focusInput} />}
            {composerActive && !dictation.isRecording && (
              <LiveVoiceControl
                sessionId={sessionId}
                place={place}
                policy={policy}
                startInNewChat={newChat?.startVoice}
              />
            )}
            <RunControl
              sessionId={sessionId}
              place={place}
              send={send}
              obstacle={obstacle}
              onPressed={focusInput}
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

/** Puts a text into an empty draft and takes back the one before, unless the user changed it. */
function usePreset(draft: Draft, preset: string, isForeign: boolean, reset: () => void): void {
  const shown = useRef('');
  const show = useEffectEvent((text: string) => {
    const current = draft.get();
    if (current.trim() && current !== shown.current) return;
    shown.current = text;
    if (current !== text) {
      draft.set(text);
      reset();
    }
    if (text && isForeign) draft.isForeign.set(true);
  });
  useEffect(() => show(preset), [draft, preset]);
}
