/*
 * Shows the state of a ShareLink, as the link itself or a message in its place, and copies it on a
 * click on the button or the text. ShareLink makes the link and writes the clipboard; this
 * component only remembers for a moment that copying worked.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { editorMessages as texts } from './editorMessages.ts';
import type { ShareLink } from './shareLink.ts';

const COPIED_MS = 2_000;

/** The link under which others get the recipe as it stands in the form. */
export function ShareBox({ shareLink }: { shareLink: ShareLink }) {
  const { formatMessage } = useIntl();
  const state = useStore(shareLink.state);
  /** When the link was copied last; 0 once that needs no more telling. */
  const [copiedAt, setCopiedAt] = useState(0);
  // Date.now() is never 0 here, so 0 is free to mean not copied.
  const isCopied = copiedAt > 0;
  useEffect(() => {
    if (!copiedAt) return undefined;
    // A second copy sets a new time, which clears the old timer and starts a full one: copied at 0
    // s and again at 1.5 s, the label turns back at 3.5 s.
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);
  const copy = async () => {
    // When copying fails the label simply stays as it was.
    if (await shareLink.copy()) setCopiedAt(Date.now());
  };
  // Functions, so that only the message in use is formatted.
  const shown = {
    none: () => formatMessage(texts.clickToGenerateDeeplink),
    making: () => formatMessage(texts.generatingDeeplink),
    failed: () => 'Error generating deeplink',
    ready: () => '',
  };
  const text = state.kind === 'ready' ? state.link : shown[state.kind]();
  const Icon = isCopied ? Check : Copy;
  return (
    <section className="grid gap-2 rounded-lg border bg-background-secondary px-4 py-3">
      <div className="flex items-center justify-between gap-4">
        <p className="text-sm text-text-secondary">{formatMessage(texts.copyLinkDescription)}</p>
        <Button
          variant="outline"
          size="sm"
          disabled={state.kind !== 'ready'}
          onClick={() => void copy()}
        >
          <Icon aria-hidden />
          <span aria-live="polite">{formatMessage(isCopied ? texts.copied : texts.copy)}</span>
        </Button>
      </div>
      <button
        type="button"
        className="truncate rounded-md text-left font-mono text-xs text-text-secondary"
        onClick={() => state.kind === 'ready' && void copy()}
      >
        {text}
      </button>
    </section>
  );
}
