import {
  type KeyboardEvent,
  type Ref,
  type RefObject,
  useCallback,
  useEffect,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { createStore, useStore } from '../../lib/store.ts';
import { insertText } from '../input/insertText.ts';
import { useComposition } from '../input/useComposition.ts';
import type { ComposerSelection } from '../sending/selections.ts';
import { MentionPopover, type MentionPopoverHandle } from './MentionPopover.tsx';
import { findTrigger, type MentionTrigger } from './mentionTrigger.ts';

export interface MentionsHandle {
  /** To be called when the text has changed, except while an input method composes. */
  follow: () => void;
  /** Tells whether the key was for the popover. */
  answerKey: (event: KeyboardEvent) => boolean;
}

interface MentionsProps {
  ref: Ref<MentionsHandle>;
  field: RefObject<HTMLTextAreaElement | null>;
  /** The list opens above it: the text box with all that goes along with the text. */
  frame: RefObject<HTMLElement | null>;
  onSelectSkill: (skill: ComposerSelection) => void;
  /** Enter was pressed, and it was not for the list. */
  onEnter: () => void;
  inlineSkills: boolean;
  workingDir: string;
  sessionId: string | null;
}

/** Watches what is typed in a text box for "@" and "/", and offers what can stand there. */
export function Mentions({ ref, field, frame, onSelectSkill, onEnter, ...rest }: MentionsProps) {
  const [triggers] = useState(() => createStore<MentionTrigger | undefined>(undefined));
  const trigger = useStore(triggers);
  const [selectedIndex, setSelectedIndex] = useState(0);
  const popover = useRef<MentionPopoverHandle>(null);
  const composition = useComposition(field);
  const id = useId();
  /** How often Enter was pressed before it was known whether there is anything to choose. */
  const dueEnters = useRef(0);
  const close = useCallback(() => {
    dueEnters.current = 0;
    triggers.set(undefined);
  }, [triggers]);

  /** Puts `text` in place of the typed mention, if that still stands there. */
  function replace(text: string): boolean {
    const current = triggers.get();
    const box = field.current;
    if (!box || !current) return false;
    const start = current.mentionStart;
    const end = start + 1 + current.query.length;
    const isThere =
      /[/／@＠]/.test(box.value.charAt(start)) && box.value.slice(start + 1, end) === current.query;
    if (isThere) {
      const caret = start + text.length + Math.max(0, box.selectionStart - end);
      box.setSelectionRange(start, end);
      insertText(box, text);
      box.setSelectionRange(caret, caret);
    }
    // The new text may look like another mention.
    close();
    return isThere;
  }

  async function takeSkill(skill: ComposerSelection): Promise<void> {
    // The user may be writing on since it was chosen, or have closed this list.
    await composition.current;
    if (triggers.get() === trigger && replace('')) onSelectSkill(skill);
  }

  const move = (step: number) => {
    const count = popover.current?.getDisplayFiles().length ?? 0;
    setSelectedIndex(Math.max(0, Math.min(selectedIndex + step, count - 1)));
  };
  /** What the keys do now; all others go on to the text box. */
  function keyActions(): Readonly<Record<string, () => void>> {
    const list = popover.current;
    if (!trigger || !list) return {};
    if (list.isFetching()) return { Escape: close, Enter: () => {} };
    if (list.getDisplayFiles().length === 0) {
      return {
        Escape: close,
        ...(list.isWaiting() && { Enter: () => (dueEnters.current += 1) }),
      };
    }
    return {
      ArrowDown: () => move(1),
      ArrowUp: () => move(-1),
      Enter: () => list.selectFile(selectedIndex),
      Escape: close,
    };
  }

  /** The list is there: an Enter that waited for it chooses, or sends when nothing is on offer. */
  function answerDueEnter(): void {
    const count = dueEnters.current;
    const list = popover.current;
    if (!count || !list) return;
    dueEnters.current = 0;
    if (list.getDisplayFiles().length > 0) {
      list.selectFile(selectedIndex);
      // The second Enter sends a command, which is complete now. Files stand in a text that may not
      // be, and whoever waits for them presses the key again.
      const isComplete = trigger?.isSlashCommand && triggers.get() === undefined;
      if (count === 1 || !isComplete) return;
    }
    close();
    onEnter();
  }

  useImperativeHandle(ref, () => ({
    follow: () => {
      const { value = '', selectionStart = 0 } = field.current ?? {};
      dueEnters.current = 0;
      if (popover.current?.isFetching()) return;
      triggers.set(findTrigger(value, selectionStart));
      setSelectedIndex(0);
    },
    answerKey: (event) => {
      // With these keys Enter breaks the line, and the arrows select text.
      if (event.shiftKey || event.altKey) return false;
      const act = keyActions()[event.key];
      if (!act) {
        if (event.key === 'Enter') close();
        return false;
      }
      event.preventDefault();
      event.stopPropagation();
      act();
      return true;
    },
  }));

  const isOpen = trigger !== undefined;
  useEffect(() => {
    const box = field.current;
    const anchor = frame.current;
    if (!box || !anchor || !isOpen) return;
    anchor.style.setProperty('anchor-name', `--${id}`);
    // Without the focus the list gets no keys. A window in the background keeps its focus.
    const closeWhenLeft = () => document.activeElement !== box && close();
    // Nothing may be put into the text while an input method is at work on it.
    const forgetEnter = () => (dueEnters.current = 0);
    box.addEventListener('blur', closeWhenLeft);
    box.addEventListener('compositionstart', forgetEnter);
    return () => {
      box.removeEventListener('compositionstart', forgetEnter);
      box.removeEventListener('blur', closeWhenLeft);
      anchor.style.removeProperty('anchor-name');
    };
  }, [field, frame, id, isOpen, close]);

  return (
    trigger && (
      <MentionPopover
        ref={popover}
        id={id}
        field={field}
        anchor={`--${id}`}
        isSlashCommand={trigger.isSlashCommand}
        query={trigger.query}
        selectedIndex={selectedIndex}
        onSelectedIndexChange={setSelectedIndex}
        onSelect={replace}
        onSelectSkill={takeSkill}
        onClose={close}
        onLoaded={answerDueEnter}
        {...rest}
      />
    )
  );
}
