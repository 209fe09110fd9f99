import { createSessionMarks } from '../../lib/sessionMarks.ts';

const marks = createSessionMarks('sorvel', () => sessionStorage);

/** Only the window in which such a session was begun knows that it belongs to the Sorvel app. */
export const markSorvelSession = marks.mark;
export const isSorvelSession = marks.has;
