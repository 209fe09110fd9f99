import { type Draft, keptDraft } from '../../composer/input/drafts.ts';
import { keptSelections, type Selections } from '../../composer/sending/keptSelections.ts';

interface Drafts {
  text: Draft;
  /** What was chosen beside the text. */
  selections: Selections;
}

/** What was begun on the home screen; it outlives the screen. */
export const homeDrafts: Drafts = { text: keptDraft('home'), selections: keptSelections('home') };

/** The same for the operations of the channels. */
export const matrixDrafts: Drafts = {
  text: keptDraft('matrix'),
  selections: keptSelections('matrix'),
};
