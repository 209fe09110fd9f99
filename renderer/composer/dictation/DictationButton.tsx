/*
 * Shows the microphone button of the text box and, apart from it, a badge that tells what
 * dictation is doing. Neither keeps the state of the recording: both read it from the `dictation`
 * object they are given and call back into it. The button starts, stops or opens the settings. The
 * badge reports recording, transcribing and failures, offers the ways out of them, and closes the
 * microphone when it is no longer seen.
 */
import { CircleAlert, Mic } from 'lucide-react';
import { useRef, useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { classes } from '../../shell/classes.ts';
import { useIntl } from '../../shell/i18n.ts';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { useWhileSeen } from '../../shell/ui/useWhileSeen.ts';
import { dictationMessages } from './dictationMessages.ts';
import type { useDictation } from './useDictation.tsx';

/**
 * Loaded when first needed, since many uses of the button never open the settings.
 */
const DictationSettings = atFirstUse(
  async () => (await import('../../settings/dictation/DictationSettings.tsx')).DictationSettings,
);

/**
 * Derived from the hook, so the type follows whatever `useDictation` returns.
 */
type DictationControls = ReturnType<typeof useDictation>;

interface DictationButtonProps {
  dictation: DictationControls;
  onStopped: () => void;
}

/** Starts and stops dictation. Until that is set up, it opens the settings instead. */
export function DictationButton({ dictation, onStopped }: DictationButtonProps) {
  const { isEnabled, isStarting, isRecording, isTranscribing } = dictation;
  // Belongs to the button alone; closing the settings does not touch dictation.
  const [isSettingUp, setSettingUp] = useState(false);
  // Asking for the microphone already counts as on, so that a second press cancels the request and
  // does not start another.
  const isOn = isStarting || isRecording;

  // Being on is checked first: a running recording can be stopped even if dictation has been
  // disabled in the meantime. Only a press that stops calls `onStopped`.
  function press(): void {
    if (isOn) {
      dictation.stopRecording();
      onStopped();
    } else if (isEnabled) void dictation.startRecording();
    else setSettingUp(true);
  }
  // The tip is for starting, so it goes once dictation is on.
  const hint = isOn ? '' : ' • Say "submit" on its own to send';
  return (
    <>
      <IconButton
        label={isEnabled || isOn ? `Voice dictation${hint}` : '配置语音听写'}
        aria-pressed={isEnabled || isOn ? isOn : undefined}
        // The last words are still on their way.
        disabled={isTranscribing && !isOn}
        className={classes(
          'rounded-full',
          isOn && 'text-text-danger aria-pressed:text-text-danger',
        )}
        onPointerEnter={dictation.checkAgain}
        onFocus={dictation.checkAgain}
        onClick={press}
      >
        <Mic aria-hidden />
      </IconButton>
      {isSettingUp && (
        <DialogFrame
          title="语音听写"
          description="选择听写服务和麦克风。配置完成后，点击麦克风即可将语音转为文字。"
          className="max-h-[80vh]"
          onClose={() => setSettingUp(false)}
        >
          <DictationSettings />
        </DialogFrame>
      )}
    </>
  );
}

/** Tells that the microphone is open, which it is only for as long as this can be seen. */
export function DictationBadge({ dictation }: { dictation: DictationControls }) {
  const { formatMessage } = useIntl();
  const { isStarting, isRecording, isTranscribing, hasFailed } = dictation;
  // Recording and transcribing can overlap, as earlier utterances are still being turned into text
  // while the user speaks on. The offer to stop waiting therefore appears only once the microphone
  // is off.
  const isOn = isStarting || isRecording;
  return (
    <output className="pointer-events-none absolute right-0 bottom-0 flex items-center gap-1.5 rounded-full bg-background-primary pl-2 text-xs text-text-secondary">
      {isOn && <OpenMicrophone close={dictation.stopRecording} />}
      {isRecording && (
        <Activity color="bg-text-danger" text={formatMessage(dictationMessages.recording)} />
      )}
      {isRecording && (isTranscribing || hasFailed) && '•'}
      {isTranscribing && (
        <Activity color="bg-text-info" text={formatMessage(dictationMessages.transcribing)} />
      )}
      {isTranscribing && !isOn && <Action text="不再等待" act={dictation.stopWaiting} />}
      {hasFailed && !isTranscribing && (
        <>
          {/* A red dot would say that the microphone is still open. */}
          <CircleAlert aria-hidden className="size-3.5 text-text-danger" />
          有语音没有转成文字
          <Action text="重试" act={dictation.retry} />
          <Action text="放弃" act={dictation.dropFailed} />
        </>
      )}
    </output>
  );
}

/**
 * The badge lets clicks through to what lies beneath it; its buttons have to take them back with
 * `pointer-events-auto`.
 */
function Action({ text, act }: { text: string; act: () => void }) {
  return (
    <button
      type="button"
      className="pointer-events-auto rounded-sm px-0.5 text-text-primary underline underline-offset-2"
      onClick={act}
    >
      {text}
    </button>
  );
}

/**
 * Exists only while the microphone is on, so the watching begins and ends with it. The mark is one
 * pixel wide because it needs a size to be seen, yet should not draw attention.
 */
function OpenMicrophone({ close }: { close: () => void }) {
  const mark = useRef<HTMLSpanElement>(null);
  useWhileSeen(mark, close);
  return <span ref={mark} className="h-4 w-px" />;
}

/**
 * A coloured dot before the text; red stands for recording, the info colour for transcribing.
 */
function Activity({ color, text }: { color: string; text: string }) {
  return (
    <span className="flex items-center gap-1.5">
      <span className={classes('size-2 rounded-full', color)} />
      {text}
    </span>
  );
}
