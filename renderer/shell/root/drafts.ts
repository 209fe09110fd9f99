import { type Draft, keptDraft } from '../../composer/input/drafts.ts';
import { keptSelections, type Selections } from '../../composer/sending/keptSelections.ts';

interface Drafts {
  readonly text: Draft;
  /** What was chosen beside the text. */
  readonly selections: Selections;
}

/** Found when a screen asks: a window without it leaves what was begun to the next one that has it. */
const draftsOf = (name: string): Drafts => ({
  get text() {
    return keptDraft(name);
  },
  get selections() {
    return keptSelections(name);
  },
});

/** What was begun on the home screen; it outlives the screen. */
export const homeDrafts = draftsOf('home');

/** The same for the operations of the channels. */
export const matrixDrafts = draftsOf('matrix');
