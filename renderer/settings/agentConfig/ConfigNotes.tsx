import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { agentConfigMessages as texts } from './agentConfigMessages.ts';

interface ReadFailureProps {
  failure: string | undefined;
  retry: () => void;
}

/** Why the controls of a card are disabled. */
export function ReadFailure({ failure, retry }: ReadFailureProps) {
  const { formatMessage } = useIntl();
  if (failure === undefined) return null;
  return (
    <div role="alert" className="flex items-center gap-4 pb-3 text-xs text-text-danger">
      <p className="min-w-0 flex-1 wrap-anywhere">
        {formatMessage(texts.readFailed)} {failure}
      </p>
      <Button size="xs" variant="outline" onClick={retry}>
        {formatMessage(texts.retry)}
      </Button>
    </div>
  );
}

/** Stands under a setting that is stored for agents which know what to do with it. */
export function NotUsedNote() {
  return <p className="text-text-tertiary">{useIntl().formatMessage(texts.notUsed)}</p>;
}
