/** What is missing in the control above it. */
export function FaultText({ children }: { children: string | undefined }) {
  if (!children) return null;
  return (
    <p role="alert" className="mt-1 text-xs text-text-danger">
      {children}
    </p>
  );
}
