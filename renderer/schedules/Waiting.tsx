import { Spinner } from '../shell/ui/Spinner.tsx';

/** Stands where something is shown as soon as it has been read. */
export function Waiting({ text }: { text: string }) {
  return (
    <output className="flex items-center justify-center gap-2 py-8 text-sm text-text-secondary">
      <Spinner />
      {text}
    </output>
  );
}
