/*
 * Shows the JSON that `useSessionJson` has loaded, with a spinner until it is there. The hook owns
 * whether the main dialog is open and what it holds; this component owns only the second dialog,
 * for one long text. A click on a long text in the tree fills that second dialog and opens it over
 * the first.
 */
import { useState } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { type JsonText, JsonViewer } from './JsonViewer.tsx';
import { sessionActionsHeaderMessages as texts } from './sessionActionsMessages.ts';
import type { useSessionJson } from './useSessionJson.ts';

/**
 * Confirms only after the clipboard has taken the text. A refusal goes to the console and is not
 * thrown, so callers need not handle it.
 */
async function copyText(text: string, done: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    toast.success(done);
  } catch (error) {
    console.error('Failed to copy text:', error);
  }
}

/** What the agent keeps of a session, as a tree; long texts open in a dialog of their own. */
export function SessionJsonDialog({ json }: { json: ReturnType<typeof useSessionJson> }) {
  const { formatMessage } = useIntl();
  const [isTextOpen, setTextOpen] = useState(false);
  // Kept apart from `isTextOpen`: closing leaves the text in place, so the dialog does not turn
  // empty while it goes away.
  const [shownText, setShownText] = useState<JsonText>();
  const { isOpen, kind, json: loaded } = json;
  const isSession = kind === 'session';

  // Closes both dialogs, so no text stays behind without its tree. As `onOpenChange` it ignores
  // the value it is given: the main dialog is opened through the hook, so a change from the dialog
  // itself means closing.
  function close() {
    setTextOpen(false);
    json.close();
  }
  function showText(text: JsonText) {
    setShownText(text);
    setTextOpen(true);
  }

  // The two dialogs are siblings, each with its own state. Closing the text leaves the tree below
  // as it was, with its opened levels.
  return (
    <>
      <Dialog open={isOpen} onOpenChange={close}>
        <DialogContent className="sm:max-w-3xl">
          <DialogTitle>
            {formatMessage(isSession ? texts.jsonTitle : texts.modelInteractionsTitle)}
          </DialogTitle>
          <div className="max-h-[60vh] min-h-24 overflow-auto rounded-lg border bg-background-secondary p-3">
            {loaded ? (
              <JsonViewer value={loaded.value} onOpenText={showText} />
            ) : (
              <output className="flex items-center gap-2 text-sm text-text-secondary">
                <Spinner />
                {formatMessage(texts.loadingJson)}
              </output>
            )}
          </div>
          <DialogFooter>
            <Button variant="outline" onClick={close}>
              {formatMessage(texts.close)}
            </Button>
            <Button
              disabled={!loaded?.text}
              onClick={() =>
                void copyText(
                  loaded?.text ?? '',
                  formatMessage(isSession ? texts.copiedJson : texts.copiedModelInteractions),
                )
              }
            >
              {formatMessage(texts.copyJson)}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <Dialog open={isTextOpen} onOpenChange={setTextOpen}>
        <DialogContent className="sm:max-w-2xl">
          <DialogTitle>{formatMessage(texts.fullTextTitle)}</DialogTitle>
          <p className="truncate font-mono text-xs text-text-secondary">{shownText?.path}</p>
          <pre className="max-h-[60vh] min-w-0 overflow-auto rounded-lg border bg-background-secondary p-3 font-mono text-xs whitespace-pre-wrap">
            {shownText?.value}
          </pre>
          <DialogFooter>
            <Button variant="outline" onClick={() => setTextOpen(false)}>
              {formatMessage(texts.close)}
            </Button>
            <Button
              onClick={() => void copyText(shownText?.value ?? '', formatMessage(texts.copiedText))}
            >
              {formatMessage(texts.copyText)}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  );
}
