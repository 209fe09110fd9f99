/*
 * Fills the window with its background and puts a spinner in the lower left corner, inside an
 * `output` element.
 */
import { Spinner } from './Spinner.tsx';

/** Stands until the application's code has arrived. */
export function LoadingScreen() {
  return (
    <output className="fixed inset-0 flex items-end gap-3 bg-background-primary p-6 text-text-secondary">
      <span className="flex items-center gap-3">
        <Spinner className="size-8" />
        Loading...
      </span>
    </output>
  );
}
