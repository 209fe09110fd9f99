/*
 * Draws the composer's voice controls purely from props: a main button that starts, stops or leads
 * back to a conversation, and a microphone toggle beside it while one is live here. Nothing is
 * stored; the phase, mute flag and availability come in, and three callbacks carry the presses
 * out. One text, chosen by a fixed precedence, serves as both tooltip and accessible name. A
 * conversation in another session takes precedence over the local phase throughout.
 */
import { AudioLines, Mic, MicOff, Pause } from 'lucide-react';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import type { LiveVoicePhase } from './liveVoice.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';

const liveVoiceMessages = defineMessages({
  emptyComposerRequired: {
    id: 'liveVoice.emptyComposerRequired',
    defaultMessage: 'Clear the message and attachments to use Live voice',
  },
  connecting: { id: 'liveVoice.connecting', defaultMessage: 'Connecting Live voice' },
  live: { id: 'liveVoice.live', defaultMessage: 'Stop Live voice' },
  stopping: { id: 'liveVoice.stopping', defaultMessage: 'Stopping Live voice' },
  error: { id: 'liveVoice.error', defaultMessage: 'Live voice failed. Try again' },
  mute: { id: 'liveVoice.mute', defaultMessage: 'Mute microphone' },
  unmute: { id: 'liveVoice.unmute', defaultMessage: 'Unmute microphone' },
  returnToActive: {
    id: 'liveVoice.returnToActive',
    defaultMessage: 'Return to active Live voice',
  },
});

export interface LiveVoiceAvailability {
  readonly status: 'ready' | 'unavailable';
  /** What pressing the button does, or why it cannot be pressed; empty while voice is switched off. */
  readonly message: string;
}

interface LiveVoiceButtonProps {
  availability: LiveVoiceAvailability | null;
  composerEmpty: boolean;
  phase: LiveVoicePhase;
  muted: boolean;
  activeInAnotherSession: boolean;
  onStart: () => void;
  onStop: () => void;
  onToggleMute: () => void;
}

const BUTTON =
  'grid size-7 shrink-0 place-items-center rounded-full text-text-secondary transition-colors duration-[120ms] not-disabled:hover:bg-background-tertiary disabled:cursor-not-allowed disabled:opacity-50';

/** Starts and ends a spoken conversation; red as long as the microphone may be open. */
export function LiveVoiceButton(props: LiveVoiceButtonProps) {
  const { availability, composerEmpty, phase, muted, activeInAnotherSession } = props;
  const { formatMessage } = useIntl();
  const isRunning = phase === 'connecting' || phase === 'live';
  const isStopping = phase === 'stopping';
  // A null availability and an empty message hide the button alike. A conversation that runs,
  // stops or belongs to another session keeps it visible regardless, so that it can still be ended
  // or reached; phase 'error' alone does not.
  if (!availability?.message && !isRunning && !isStopping && !activeInAnotherSession) return null;
  const isReady = availability?.status === 'ready';

  function label(): string {
    if (activeInAnotherSession) return formatMessage(liveVoiceMessages.returnToActive);
    // The message keys are spelled like the phases 'connecting', 'live' and 'stopping', so the
    // phase itself picks the text. Renaming one side without the other breaks the lookup.
    if (isRunning || isStopping) return formatMessage(liveVoiceMessages[phase]);
    // Nobody should clear their message for a voice that cannot start.
    if (!isReady) return availability?.message ?? '';
    // Comes before the error text: with status 'ready', a typed message and phase 'error', the
    // label asks to clear the message, because a retry is blocked until then.
    if (!composerEmpty) return formatMessage(liveVoiceMessages.emptyComposerRequired);
    return phase === 'error' ? formatMessage(liveVoiceMessages.error) : availability.message;
  }
  const text = label();
  // Matters for starting only. With phase 'live' and composerEmpty false this is false, yet the
  // button stays enabled, since the disabled check skips it while a conversation runs; typing
  // during a call must not block ending it.
  const isEligible = activeInAnotherSession || (isReady && composerEmpty);
  const muteText = formatMessage(muted ? liveVoiceMessages.unmute : liveVoiceMessages.mute);
  const Mark = phase === 'live' && !activeInAnotherSession ? Pause : AudioLines;
  return (
    <>
      {phase === 'live' && !activeInAnotherSession && (
        <button
          type="button"
          aria-label={muteText}
          aria-pressed={muted}
          title={muteText}
          onClick={props.onToggleMute}
          className={classes(BUTTON, muted && 'bg-background-tertiary text-text-primary')}
        >
          {muted ? (
            <MicOff aria-hidden className="size-4" strokeWidth={1.75} />
          ) : (
            <Mic aria-hidden className="size-4" strokeWidth={1.75} />
          )}
        </button>
      )}
      <button
        type="button"
        aria-label={text}
        title={text}
        disabled={!activeInAnotherSession && (isStopping || (!isRunning && !isEligible))}
        onClick={isRunning && !activeInAnotherSession ? props.onStop : props.onStart}
        className={classes(
          BUTTON,
          (isRunning || activeInAnotherSession || phase === 'error') && 'text-text-danger',
        )}
      >
        {!activeInAnotherSession && (phase === 'connecting' || isStopping) ? (
          <Spinner className="size-4" />
        ) : (
          <Mark aria-hidden className="size-4" strokeWidth={1.75} />
        )}
      </button>
    </>
  );
}
