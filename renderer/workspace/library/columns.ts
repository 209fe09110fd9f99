/**
 * Name, owner, place and time. The narrower the table, the fewer: the name needs its room. The
 * buttons of a row never cover the place, which may be a link.
 */
export const columns =
  'grid grid-cols-[minmax(0,1fr)_88px] gap-3 px-2 [--row-actions-end:104px] ' +
  '@min-[400px]:[--row-actions-end:0px] @min-[400px]:grid-cols-[minmax(0,1fr)_minmax(96px,0.4fr)_80px] ' +
  '@min-[600px]:grid-cols-[minmax(0,1fr)_88px_minmax(152px,0.4fr)_80px]';

export const ownerCell = 'hidden truncate @min-[600px]:block';
export const placeCell = 'truncate';
export const timeCell = 'hidden truncate @min-[400px]:block';
