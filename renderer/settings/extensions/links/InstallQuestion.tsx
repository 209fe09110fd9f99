/*
 * Asks the user about one install link. InstallQuestion reads the link on mount, closes at once if
 * the extension is already there or the link cannot be read, and otherwise has it classified. The
 * resulting kind picks the title, text and buttons from looks, and InstallDialog shows them. The
 * parsed link is kept in state and passed on unchanged, so the command on show comes from the same
 * object that install hands over.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { showHiddenCharacters } from '../../../../shared/hiddenCharacters.ts';
import { desktopBridge } from '../../../agent/bridge.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { configKeyOf } from '../../../shell/config/builtinExtensions.ts';
import { useConfig } from '../../../shell/config/ConfigContext.tsx';
import { normalizeExtensionKey } from '../../../shell/config/extensionNames.ts';
import { useIntl } from '../../../shell/i18n.ts';
import { useSetView } from '../../../shell/navigation/useSetView.ts';
import { toastService } from '../../../shell/toasts/toasts.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogTitle,
} from '../../../shell/ui/Dialog.tsx';
import {
  classifyInstallLink,
  installExtensionFromDeepLink,
  type InstallKind,
  type InstallLink,
  parseExtensionInstallLink,
} from './installLink.ts';
import { extensionInstallModalMessages as messages } from './installMessages.ts';

/** A longer name could push the command out of sight. */
const LONGEST_SHOWN_NAME = 80;

/**
 * One entry for each InstallKind. Where confirm is undefined the dialog has no install button, so
 * a blocked link or one whose policy could not be read can only be dismissed.
 */
const looks = {
  trusted: {
    title: messages.trustedTitle,
    titleClass: '',
    body: messages.trustedMessage,
    dismiss: messages.no,
    confirm: { label: messages.yes, variant: 'default' },
  },
  untrusted: {
    title: messages.untrustedTitle,
    titleClass: 'text-text-warning',
    body: messages.untrustedMessageWithCommand,
    dismiss: messages.cancel,
    confirm: { label: messages.installAnyway, variant: 'destructive' },
  },
  blocked: {
    title: messages.blockedTitle,
    titleClass: 'text-text-danger',
    body: messages.blockedMessage,
    dismiss: messages.ok,
    confirm: undefined,
  },
  'policy-error': {
    title: messages.policyErrorTitle,
    titleClass: '',
    body: messages.policyErrorMessage,
    dismiss: messages.ok,
    confirm: undefined,
  },
} as const;

/**
 * Link and kind are kept together, so a kind can never be shown beside another link.
 */
interface Question {
  link: InstallLink;
  kind: InstallKind;
}

/**
 * A name of 80 characters stays whole; one of 81 is cut to its first 80 and gets an ellipsis. The
 * result is for display and the log only, while keys are made from the full name.
 */
function shownName({ config: { name } }: InstallLink): string {
  if (name.length > LONGEST_SHOWN_NAME) return `${name.slice(0, LONGEST_SHOWN_NAME)}…`;
  return name || 'Unknown Extension';
}

function QuestionText({ link, kind }: Question) {
  const { formatMessage } = useIntl();
  // Only the untrusted text has a variant for addresses; the other kinds use one body for both
  // types.
  const hasUrl = kind === 'untrusted' && link.config.type === 'streamable_http';
  // A box of its own, which no text in the name can imitate.
  const command = (
    <code
      key="command"
      className="my-1.5 block rounded-md bg-background-secondary px-3 py-2 font-mono text-xs break-all whitespace-pre-wrap text-text-primary"
    >
      {showHiddenCharacters(link.command, '↵') || formatMessage(messages.unknownCommand)}
    </code>
  );
  // For a remote extension link.command is the address, so the same box serves both placeholders,
  // whichever the chosen text contains.
  return formatMessage(hasUrl ? messages.untrustedMessageWithUrl : looks[kind].body, {
    name: (
      <b key="name" className="font-semibold text-text-primary">
        {shownName(link)}
      </b>
    ),
    command,
    url: command,
    securityMessage: formatMessage(messages.untrustedSecurityMessage),
  });
}

function InstallDialog({ link, kind, onClose }: Question & { onClose: () => void }) {
  const { formatMessage } = useIntl();
  const { addExtension } = useConfig();
  const setView = useSetView();
  const [isInstalling, setInstalling] = useState(false);
  const [failure, setFailure] = useState('');
  // Takes the first focus, so that an Enter typed out of habit dismisses the question and does not
  // install.
  const dismissButton = useRef<HTMLButtonElement>(null);
  const { title, titleClass, dismiss, confirm } = looks[kind];

  // A failure keeps the dialog open with its reason and enables the buttons again, so the user can
  // retry. On success onClose removes the dialog, and isInstalling needs no reset.
  function install(): void {
    setInstalling(true);
    installExtensionFromDeepLink(link, addExtension, setView).then(onClose, (error: unknown) => {
      setFailure(getErrorMessage(error));
      setInstalling(false);
    });
  }

  // While an install runs, requests to close are ignored, as its outcome could no longer be shown.
  return (
    <Dialog open disablePointerDismissal onOpenChange={() => isInstalling || onClose()}>
      <DialogContent className="flex flex-col sm:max-w-[480px]" initialFocus={dismissButton}>
        <DialogTitle className={titleClass}>{formatMessage(title)}</DialogTitle>
        <DialogDescription className="overflow-y-auto leading-6 wrap-anywhere whitespace-pre-line">
          <QuestionText link={link} kind={kind} />
        </DialogDescription>
        {failure && (
          <p role="alert" className="text-sm wrap-anywhere text-text-danger">
            {failure}
          </p>
        )}
        <DialogFooter>
          <Button ref={dismissButton} variant="outline" disabled={isInstalling} onClick={onClose}>
            {formatMessage(dismiss)}
          </Button>
          {confirm && (
            <Button variant={confirm.variant} disabled={isInstalling} onClick={install}>
              {formatMessage(isInstalling ? messages.installing : confirm.label)}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Examines an install link and asks about it, unless its extension is there already. */
export function InstallQuestion({ text, onClose }: { text: string; onClose: () => void }) {
  const { formatMessage } = useIntl();
  const { getExtensions } = useConfig();
  const [question, setQuestion] = useState<Question>();

  // Answers undefined when there is nothing to ask, which makes the caller close.
  async function examine(): Promise<Question | undefined> {
    // Throws on text that is no URL. Inside this async function that becomes a rejection, which
    // start logs before it closes.
    const link = parseExtensionInstallLink(text);
    const name = shownName(link);
    const key = normalizeExtensionKey(link.config.name);
    // Compares normalized keys instead of names, so another spelling that yields the same key
    // counts as installed.
    if ((await getExtensions(true)).some((extension) => configKeyOf(extension) === key)) {
      toastService.success({
        title: formatMessage(messages.alreadyInstalledTitle, { name }),
        msg: formatMessage(messages.alreadyInstalledMessage, { name }),
      });
      return undefined;
    }
    // Does not reject when the policy cannot be read: that comes back as the kind policy-error and
    // gets a dialog of its own.
    const kind = await classifyInstallLink(link);
    desktopBridge.logInfo(`Extension modal opened: ${kind} for ${name}`);
    return { link, kind };
  }

  // An effect event sees the latest text and onClose without making them dependencies, so a new
  // onClose from the parent does not start a second examination.
  const start = useEffectEvent(() => {
    examine().then(
      (found) => (found ? setQuestion(found) : onClose()),
      (error: unknown) => {
        console.error('Error processing extension request:', error);
        onClose();
      },
    );
  });
  // Runs on mount only. Another link needs a new instance, which the parent gets by using the link
  // as key.
  useEffect(() => start(), []);

  // Nothing is drawn until the examination has found something to ask.
  return question && <InstallDialog {...question} onClose={onClose} />;
}
