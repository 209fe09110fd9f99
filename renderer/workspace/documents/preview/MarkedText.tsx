import { Fragment } from 'react';
import { STRUCK } from '../../../../shared/office/struckText.ts';

/** A text of a preview, with a line through what is struck out in it. */
export function MarkedText({ text }: { text: string }) {
  if (!text.includes(STRUCK)) return text;
  return text
    .split(STRUCK)
    .map((piece, index) =>
      index % 2 === 1 ? <s key={index}>{piece}</s> : <Fragment key={index}>{piece}</Fragment>,
    );
}
