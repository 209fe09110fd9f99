import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';

/** What the agent has to say about a call; it may quote a path or a command of the model's. */
export function ApprovalWarning({ text }: { text: string }) {
  return (
    <p className="mb-1 text-sm wrap-anywhere whitespace-pre-wrap text-text-warning">
      {showHiddenCharacters(text, '')}
    </p>
  );
}
