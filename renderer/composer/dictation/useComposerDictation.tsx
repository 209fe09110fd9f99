import type { RefObject } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { keptDraft } from '../input/drafts.ts';
import { useComposition } from '../input/useComposition.ts';
import { dictationMessages } from './dictationMessages.ts';
import { useDictation } from './useDictation.tsx';

interface DictatingComposer {
  /** Where the text is kept, and what was said and has not become text. */
  place: string;
  input: RefObject<HTMLTextAreaElement | null>;
  send: () => void;
}

/** Puts what the user says into a composer's draft; "submit" on its own sends it. */
export function useComposerDictation({ place, input, send }: DictatingComposer) {
  const draft = keptDraft(place);
  const { formatMessage } = useIntl();
  const composition = useComposition(input);
  const dictation = useDictation(place, {
    onTranscription: async (text, isHeld) => {
      // The last words may come while the user types on; another text would break that off.
      await composition.current;
      const said = text.trim();
      // The user may have gone to another chat since they spoke.
      const isSeen = input.current?.checkVisibility() === true && !document.hidden;
      if (/^submit\.?$/i.test(said)) {
        if (isSeen && !isHeld && draft.get().trim()) send();
        return;
      }
      if (!said) return;
      draft.write([draft.get().trim(), said].filter(Boolean).join(' '));
      if (isSeen) input.current?.focus();
    },
    onError: (msg) => void showErrorToast({ title: formatMessage(dictationMessages.error), msg }),
  });
  const { isRecording, isTranscribing } = dictation;
  return {
    dictation,
    /** Why nothing can be sent by hand; empty when it can. */
    obstacle:
      (isRecording && formatMessage(dictationMessages.recording)) ||
      (isTranscribing && formatMessage(dictationMessages.transcribing)) ||
      '',
  };
}
