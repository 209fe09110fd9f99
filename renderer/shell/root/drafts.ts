interface Drafts {
  text: { current: string };
  /** What was chosen beside the text. */
  selections: { current: readonly unknown[] };
}

export const createDrafts = (): Drafts => ({
  text: { current: '' },
  selections: { current: [] },
});

/** What was begun on the home screen; it outlives the screen. */
export const homeDrafts = createDrafts();
