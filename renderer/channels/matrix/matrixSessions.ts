import { storeText } from '../../lib/localTexts.ts';
import { createSessionMarks } from '../../lib/sessionMarks.ts';

const marks = createSessionMarks('matrix', () => ({
  getItem: (key) => localStorage.getItem(key),
  setItem: storeText,
}));

/** The matrix workspace stands beside the session for good, also after a restart. */
export const markMatrixSession = marks.mark;
export const isMatrixSession = marks.has;
