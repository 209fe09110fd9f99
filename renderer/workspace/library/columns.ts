/** Name, owner, place and time. The narrower the table, the fewer: the name needs its room. */
export const columns =
  'grid grid-cols-[minmax(0,1fr)_88px] gap-3 px-2 ' +
  '@min-[400px]:grid-cols-[minmax(0,1fr)_minmax(96px,0.4fr)_80px] ' +
  '@min-[600px]:grid-cols-[minmax(0,1fr)_88px_minmax(152px,0.4fr)_80px]';
/** Where the place is a link, the buttons of the row never cover it. */
export const linkedColumns = `${columns} [--row-actions-end:104px] @min-[400px]:[--row-actions-end:0px]`;

export const ownerCell = 'hidden truncate @min-[600px]:block';
export const placeCell = 'truncate';
export const timeCell = 'hidden truncate @min-[400px]:block';
