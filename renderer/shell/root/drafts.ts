import { type Draft, keptDraft } from '../../composer/input/drafts.ts';

interface Drafts {
  text: Draft;
  /** What was chosen beside the text. */
  selections: { current: readonly unknown[] };
}

/** What was begun on the home screen; it outlives the screen. */
export const homeDrafts: Drafts = { text: keptDraft('home'), selections: { current: [] } };

/** The same for the operations of the channels. */
export const matrixDrafts: Drafts = { text: keptDraft('matrix'), selections: { current: [] } };
