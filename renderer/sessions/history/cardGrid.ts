/** One to five columns. */
export const cardGrid =
  'grid grid-cols-[repeat(auto-fill,minmax(max(220px,(100%-48px)/5),1fr))] gap-3';
