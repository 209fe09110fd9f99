/** An action for `perform`: its failure tells what to do instead. */
export const copyAction = (text: string) => async (): Promise<void> => {
  await navigator.clipboard.writeText(text).catch((cause: unknown) => {
    throw new Error('未能复制，请手动选择并复制。', { cause });
  });
};
