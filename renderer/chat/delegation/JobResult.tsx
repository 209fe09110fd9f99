import { explainSystemErrors } from '../../shell/failures/systemErrors.ts';
import type { Message } from '../../agent/message.ts';
import { DeliveriesStrip } from '../files/DeliveriesStrip.tsx';

const NONE: never[] = [];

interface JobFilesProps {
  summary: string;
  /** The work that led to the result, where that is known. */
  messages?: readonly Message[] | undefined;
}

export function JobFiles({ summary, messages = NONE }: JobFilesProps) {
  return (
    <DeliveriesStrip
      messages={messages}
      text={summary}
      running={false}
      latest={false}
      images={NONE}
    />
  );
}

export function JobError({ error }: { error: string | undefined }) {
  return (
    error && (
      <p role="alert" className="wrap-anywhere whitespace-pre-wrap text-text-danger">
        {explainSystemErrors(error)}
      </p>
    )
  );
}
