/*
 * Draws the toasts that the two managers in toasts.ts hold. ToastContainer mounts a provider for
 * each place, ToastList frames that provider's toasts with icon and close button, and
 * ToastBodyView picks the body by the kind in the toast's data. The ask callback travels from the
 * container down to the error bodies and extension rows, which offer help where both it and a hint
 * exist. The state kept here is small: whether the extension list is open, and which row was
 * copied last.
 */
import { Toast } from '@base-ui/react/toast';
import { ChevronDown, ChevronUp, CircleAlert, CircleCheck, Info, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { classes } from '../classes.ts';
import { shortErrorText } from '../../agent/extensions/extensionErrorTexts.ts';
import { formatExtensionName } from '../config/extensionNames.ts';
import { explainSystemErrors } from '../failures/systemErrors.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import {
  EXTENSION_TOAST,
  type ErrorToast,
  type ExtensionLoad,
  type ExtensionLoadToast,
  type ShownToast,
  type ToastText,
  toastManagers,
} from './toasts.ts';
import { Button } from '../ui/Button.tsx';
import { CopyIcon } from '../ui/images.tsx';
import { Spinner } from '../ui/Spinner.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/Tooltip.tsx';

/**
 * The plural form follows the number named in the braces, and # prints it. In partiallyLoaded that
 * is the total, so one of two reads 'Loaded 1/2 extensions'.
 */
const groupedExtensionLoadingToastMessages = defineMessages({
  loadingExtensions: {
    id: 'groupedExtensionLoadingToast.loadingExtensions',
    defaultMessage: 'Loading {count, plural, one {# extension} other {# extensions}}...',
  },
  successfullyLoaded: {
    id: 'groupedExtensionLoadingToast.successfullyLoaded',
    defaultMessage: 'Successfully loaded {count, plural, one {# extension} other {# extensions}}',
  },
  partiallyLoaded: {
    id: 'groupedExtensionLoadingToast.partiallyLoaded',
    defaultMessage:
      'Loaded {successCount}/{totalCount, plural, one {# extension} other {# extensions}}',
  },
  failedToLoad: {
    id: 'groupedExtensionLoadingToast.failedToLoad',
    defaultMessage: '{count, plural, one {# extension} other {# extensions}} failed to load',
  },
  failedToAddExtension: {
    id: 'groupedExtensionLoadingToast.failedToAddExtension',
    defaultMessage: 'Failed to add extension',
  },
  askNimbrel: { id: 'groupedExtensionLoadingToast.askNimbrel', defaultMessage: 'Ask Orvane' },
  copied: { id: 'groupedExtensionLoadingToast.copied', defaultMessage: 'Copied!' },
  copyError: { id: 'groupedExtensionLoadingToast.copyError', defaultMessage: 'Copy error' },
  showLess: { id: 'groupedExtensionLoadingToast.showLess', defaultMessage: 'Show less' },
  showDetails: { id: 'groupedExtensionLoadingToast.showDetails', defaultMessage: 'Show details' },
  collapseDetails: {
    id: 'groupedExtensionLoadingToast.collapseDetails',
    defaultMessage: 'Collapse details',
  },
  expandDetails: {
    id: 'groupedExtensionLoadingToast.expandDetails',
    defaultMessage: 'Expand details',
  },
});
const messages = groupedExtensionLoadingToastMessages;

/** Starts a session in which the agent explains the error. Absent outside the routed screens. */
type AskAgent = ((hint: string) => void) | undefined;

/**
 * Turns a refused clipboard into false and does not reject, so callers can drop the promise with
 * void. The extension rows use the result to show 'Copied!' after a real copy alone.
 */
async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch (error) {
    console.error('Failed to copy error:', error);
    return false;
  }
}

/**
 * The message may be any node, block elements included, so the description is rendered as a div.
 * Without a title the message is the main text and keeps the normal colour.
 */
function TextBody({ title, msg }: ToastText) {
  return (
    <>
      {title && <Toast.Title className="font-semibold">{title}</Toast.Title>}
      {msg && (
        <Toast.Description className={title ? 'text-text-secondary' : ''} render={<div />}>
          {msg}
        </Toast.Description>
      )}
    </>
  );
}

/**
 * Copies the text it is given, which is the full traceback and not the message on screen. The
 * compact form is an icon, so the label moves into aria-label and the tooltip.
 */
function CopyErrorButton({ text, compact }: { text: string; compact: boolean }) {
  const { formatMessage } = useIntl();
  const label = formatMessage(messages.copyError);
  const copy = () => void copyText(text);
  if (!compact) {
    return (
      <Button size="xs" variant="ghost" className="-ml-2" onClick={copy}>
        {label}
      </Button>
    );
  }
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <Button size="xs" shape="round" variant="ghost" aria-label={label} onClick={copy} />
        }
      >
        <CopyIcon />
      </TooltipTrigger>
      <TooltipContent side="bottom" positionerClassName="z-11001">
        {label}
      </TooltipContent>
    </Tooltip>
  );
}

function ErrorToastBody({
  title,
  msg,
  traceback,
  recoverHints,
  ask,
}: ErrorToast & { ask: AskAgent }) {
  const { formatMessage } = useIntl();
  // Help needs both a question and somewhere to ask it. The result also sets the shape of the copy
  // button: an icon beside the help button, a text button when it stands alone.
  const canAsk = Boolean(recoverHints && ask);
  // The markup tests recoverHints and ask again because TypeScript does not narrow them through
  // the Boolean in canAsk. The row is left out when it would hold no button, so no empty margin
  // remains.
  return (
    <>
      <TextBody title={title} msg={msg && explainSystemErrors(msg)} />
      {(canAsk || traceback) && (
        <div className="mt-1.5 flex items-center gap-2">
          {recoverHints && ask && (
            <Button size="xs" variant="outline" onClick={() => ask(recoverHints)}>
              {formatMessage(messages.askNimbrel)}
            </Button>
          )}
          {traceback && <CopyErrorButton text={traceback} compact={canAsk} />}
        </div>
      )}
    </>
  );
}

/**
 * Serves single extensions and the toast as a whole; 'warning' occurs for the whole alone, when
 * loading is complete but something failed.
 */
function LoadMark({ status }: { status: 'loading' | 'success' | 'warning' | 'error' }) {
  // Returning here narrows status to the three keys of the colour table below.
  if (status === 'loading') return <Spinner className="text-text-info" />;
  const colors = {
    success: 'bg-background-success',
    warning: 'bg-background-warning',
    error: 'bg-background-danger',
  };
  return (
    <span aria-hidden className="grid size-4 shrink-0 place-items-center">
      <span className={classes('size-2 rounded-full', colors[status])} />
    </span>
  );
}

interface ExtensionLoadRowProps {
  extension: ExtensionLoad;
  /**
   * True for at most one name at a time, as the parent remembers a single copied name.
   */
  copied: boolean;
  /**
   * Receives the raw error, while the row shows the text shortened by shortErrorText.
   */
  onCopy: (text: string) => void;
  ask: AskAgent;
}

/**
 * The details appear for a failed extension that has an error text. Copying is then on offer in
 * any case, and help just with a hint and an ask callback.
 */
function ExtensionLoadRow({ extension, copied, onCopy, ask }: ExtensionLoadRowProps) {
  const { formatMessage } = useIntl();
  const { name, status, error, recoverHints } = extension;
  return (
    <li className="grid gap-1">
      <span className="flex items-center gap-2">
        <LoadMark status={status} />
        <span className="truncate">{formatExtensionName(name)}</span>
      </span>
      {status === 'error' && error && (
        <div className="ml-6 grid gap-1 text-text-secondary">
          {shortErrorText(error, formatMessage(messages.failedToAddExtension))}
          <span className="flex gap-2">
            {recoverHints && ask && (
              <Button size="xs" variant="outline" onClick={() => ask(recoverHints)}>
                {formatMessage(messages.askNimbrel)}
              </Button>
            )}
            <Button size="xs" variant="ghost" onClick={() => onCopy(error)}>
              {formatMessage(copied ? messages.copied : messages.copyError)}
            </Button>
          </span>
        </div>
      )}
    </li>
  );
}

/** Among a dozen that are fine, a failure would stand out of sight. */
const failedFirst = (first: ExtensionLoad, second: ExtensionLoad): number =>
  Number(second.status === 'error') - Number(first.status === 'error');

/**
 * Shows the progress or the outcome of loading, with the rows folded away at first. ToastList keys
 * toasts by id and this one is raised under a fixed id, so an update from loading to complete
 * keeps the list open if the user had opened it.
 */
function GroupedExtensionLoadingToast({
  extensions,
  totalCount,
  isComplete,
  ask,
}: ExtensionLoadToast & { ask: AskAgent }) {
  const { formatMessage } = useIntl();
  const [open, setOpen] = useState(false);
  const [copiedName, setCopiedName] = useState<string>();
  useEffect(() => {
    // Takes 'Copied!' back after two seconds. The cleanup stops the old timer when another row is
    // copied: with A at 0 s and B at 1.5 s, A's timer is dropped and B keeps its label until 3.5
    // s.
    if (copiedName === undefined) return;
    const timer = setTimeout(() => setCopiedName(undefined), 2000);
    return () => clearTimeout(timer);
  }, [copiedName]);

  // Extensions that are still loading count neither here nor as failures.
  const successes = extensions.filter((extension) => extension.status === 'success').length;
  const failures = extensions.filter((extension) => extension.status === 'error').length;
  // While loading, the title counts the expected total, which need not match the rows that have
  // arrived. Once complete, two extensions with one failure read 'Loaded 1/2 extensions'.
  const title = !isComplete
    ? formatMessage(messages.loadingExtensions, { count: totalCount })
    : failures === 0
      ? formatMessage(messages.successfullyLoaded, { count: successes })
      : formatMessage(messages.partiallyLoaded, { successCount: successes, totalCount });
  const Chevron = open ? ChevronUp : ChevronDown;
  const toggle = () => setOpen(!open);

  // The rows are ordered with toSorted, which copies; sorting in place would reorder the array
  // held in the toast's data. They are keyed by extension name, so names must be unique within a
  // toast.
  return (
    <>
      <button type="button" className="flex w-full gap-1.5 text-left" onClick={toggle}>
        <span className="grid size-5 shrink-0 place-items-center">
          <LoadMark status={!isComplete ? 'loading' : failures ? 'warning' : 'success'} />
        </span>
        <span className="min-w-0">
          <Toast.Title className="font-semibold">{title}</Toast.Title>
          {failures > 0 && (
            <Toast.Description className="text-text-secondary" render={<span />}>
              {formatMessage(messages.failedToLoad, { count: failures })}
            </Toast.Description>
          )}
        </span>
      </button>
      {open && (
        <ul className="mt-2 grid max-h-64 gap-2 overflow-y-auto">
          {extensions.toSorted(failedFirst).map((extension) => (
            <ExtensionLoadRow
              key={extension.name}
              extension={extension}
              copied={extension.name === copiedName}
              onCopy={(text) =>
                void copyText(text).then((done) => done && setCopiedName(extension.name))
              }
              ask={ask}
            />
          ))}
        </ul>
      )}
      {totalCount > 0 && (
        <Button
          size="xs"
          variant="ghost"
          className="mt-2 w-full"
          aria-expanded={open}
          aria-label={formatMessage(open ? messages.collapseDetails : messages.expandDetails)}
          onClick={toggle}
        >
          {formatMessage(open ? messages.showLess : messages.showDetails)}
          <Chevron aria-hidden />
        </Button>
      )}
    </>
  );
}

/**
 * The switch on kind narrows the union, so each body gets the props of its own variant. Info,
 * success and loading share the plain text body.
 */
function ToastBodyView({ body, ask }: { body: ShownToast['body']; ask: AskAgent }) {
  switch (body.kind) {
    case 'extensions':
      return <GroupedExtensionLoadingToast {...body} ask={ask} />;
    case 'error':
      return <ErrorToastBody {...body} ask={ask} />;
    default:
      return <TextBody {...body} />;
  }
}

/**
 * The extensions toast has no icon here because its body draws its own LoadMark; ToastList then
 * leaves the icon's span out.
 */
const kindIcons = {
  info: <Info className="text-text-info" aria-hidden />,
  success: <CircleCheck className="text-text-success" aria-hidden />,
  error: <CircleAlert className="text-text-danger" aria-hidden />,
  loading: <Spinner className="text-text-info" />,
  extensions: undefined,
};

/**
 * Looks upward from the clicked element, so a click on an icon inside a button counts as a click
 * on the button.
 */
function closesOnClick(target: EventTarget): boolean {
  return target instanceof Element && !target.closest('button, a, input');
}

interface ToastListProps {
  ask: AskAgent;
  /**
   * Classes for the starting position of the entry transition, different for each place.
   */
  enter: string;
  isBesideChat: boolean;
}

function ToastList({ ask, enter, isBesideChat }: ToastListProps) {
  // Reads from the nearest provider, so a list sees the toasts of its own place alone.
  const { toasts, close } = Toast.useToastManager<ShownToast>();
  return toasts.map((toast) => {
    // Returning null hides the extension toast without closing it: it stays in the manager and
    // shows again when a chat comes back on screen.
    if (!toast.data || (toast.id === EXTENSION_TOAST && !isBesideChat)) return null;
    const { body, closeOnClick } = toast.data;
    return (
      <Toast.Root
        key={toast.id}
        toast={toast}
        swipeDirection={['right', 'up']}
        data-slot="toast"
        role={body.kind === 'error' ? 'alert' : 'status'}
        aria-modal={undefined}
        className={classes(
          'pointer-events-auto flex gap-2.5 rounded-lg border bg-background-primary py-3 pr-2 pl-3.5 text-sm text-text-primary shadow-lg select-none',
          'translate-x-(--toast-swipe-movement-x) transition-[opacity,translate] duration-150 ease-out data-ending-style:opacity-0 data-starting-style:opacity-0 data-swiping:duration-0',
          enter,
        )}
        onClick={(event: { target: EventTarget }) => {
          // Both must agree: the toast allows closing by click, and the click hit no control.
          // Otherwise pressing 'Copy error' would also dismiss the toast.
          if (closeOnClick && closesOnClick(event.target)) close(toast.id);
        }}
      >
        {kindIcons[body.kind] && (
          <span className="mt-0.5 [&_svg]:size-4 [&_svg]:stroke-[1.75]">
            {kindIcons[body.kind]}
          </span>
        )}
        <Toast.Content className="min-w-0 flex-1 py-px">
          <ToastBodyView body={body} ask={ask} />
        </Toast.Content>
        <Toast.Close
          aria-label="关闭"
          aria-hidden={undefined}
          className="grid size-6 shrink-0 place-items-center rounded-sm text-text-secondary hover:bg-background-tertiary hover:text-text-primary"
        >
          <X className="size-3.5" aria-hidden />
        </Toast.Close>
      </Toast.Root>
    );
  });
}

// Toasts stand under the title band and the row of buttons with which most screens begin.
const places = {
  'top-right': { viewport: 'top-22 right-4', enter: 'data-starting-style:translate-x-4' },
  'bottom-center': {
    viewport: 'bottom-6 left-1/2 -translate-x-1/2 items-center [&>*]:max-w-full',
    enter: 'data-starting-style:translate-y-2',
  },
} as const;

interface ToastContainerProps {
  /**
   * Without it no toast offers 'Ask Orvane'.
   */
  onAskAgent?: (hint: string) => void;
  /** A chat, or the place where one begins, is on the screen. */
  isBesideChat?: boolean;
}

/** The window's toasts. Mounted once. */
export function ToastContainer({ onAskAgent, isBesideChat = true }: ToastContainerProps) {
  // The managers live outside React, so code without access to a component can raise toasts that
  // appear here. The timeout of 3000 counts for a toast added without its own. The viewport
  // ignores the pointer and the toasts take it back, so the page stays clickable in the gaps
  // between them.
  return (['top-right', 'bottom-center'] as const).map((position) => (
    <Toast.Provider
      key={position}
      toastManager={toastManagers[position]}
      limit={100}
      timeout={3000}
    >
      <Toast.Portal>
        <Toast.Viewport
          aria-label="Toast notifications"
          className={classes(
            'ov-no-drag pointer-events-none fixed z-13000 flex w-[450px] max-w-[calc(100vw-2rem)] flex-col gap-2 outline-none',
            places[position].viewport,
          )}
        >
          <ToastList ask={onAskAgent} enter={places[position].enter} isBesideChat={isBesideChat} />
        </Toast.Viewport>
      </Toast.Portal>
    </Toast.Provider>
  ));
}
