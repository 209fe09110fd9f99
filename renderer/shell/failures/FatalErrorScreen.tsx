import { TriangleAlert } from 'lucide-react';
import { useIntl } from '../i18n.ts';
import { Button } from '../ui/Button.tsx';
import { errorBoundaryMessages } from './errorMessages.ts';

function reload(): void {
  if (window.desktopBridge) window.desktopBridge.reloadApp();
  else location.reload();
}

/** Takes the place of the whole window; only a reload leads back. */
export function FatalErrorScreen({ error }: { error: string }) {
  const { formatMessage } = useIntl();
  const version = window.appConfig?.get('NIMBREL_VERSION');
  return (
    <main className="fixed inset-0 grid place-items-center overflow-y-auto bg-background-primary p-6">
      <div
        role="alert"
        className="grid w-full max-w-[600px] justify-items-center gap-3 text-center"
      >
        <span className="grid size-14 place-items-center rounded-full bg-background-danger/10 text-text-danger">
          <TriangleAlert className="size-6" strokeWidth={1.75} aria-hidden />
        </span>
        <h1 className="text-heading-lg">{formatMessage(errorBoundaryMessages.heading)}</h1>
        <p className="text-text-secondary">
          {version
            ? formatMessage(errorBoundaryMessages.errorWithVersion, { version })
            : formatMessage(errorBoundaryMessages.errorGeneric)}
        </p>
        <pre className="max-h-64 w-full overflow-auto rounded-lg border bg-background-secondary p-3 text-left font-mono text-xs whitespace-pre-wrap select-text">
          {error}
        </pre>
        <Button className="mt-2" onClick={reload}>
          {formatMessage(errorBoundaryMessages.reload)}
        </Button>
      </div>
    </main>
  );
}
