import { createSessionMarks } from '../../lib/sessionMarks.ts';

const marks = createSessionMarks('sorvel', () => sessionStorage);

/** It was begun in the Sorvel app. Only the window in which it was begun knows. */
export const markSorvelSession = marks.mark;
export const isSorvelSession = marks.has;
