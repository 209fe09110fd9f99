/** A file's name in running text, exactly as it is: nothing is spaced out in it. */
export const PlainName = ({ children }: { children: string }) => (
  <span className="wrap-anywhere [text-autospace:no-autospace]">{children}</span>
);
