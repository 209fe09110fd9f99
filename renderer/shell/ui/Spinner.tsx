import { LoaderCircle } from 'lucide-react';
import { classes } from '../classes.ts';
import { notAtOnce } from './notAtOnce.ts';

/** Turns while something works; the words beside it say what. */
export function Spinner({ className }: { className?: string }) {
  return (
    <LoaderCircle aria-hidden className={classes('size-4 shrink-0 animate-spin', className)} />
  );
}

/** Stands beside the buttons of an action that may take a while. */
export const BusySpinner = ({ busy }: { busy: boolean }) =>
  busy && <Spinner className={classes('self-center text-text-secondary', notAtOnce)} />;
