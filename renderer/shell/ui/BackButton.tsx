/*
 * Draws a back button and, where `window.desktopBridge` exists, also answers the mouse's side
 * buttons. A click runs `goBack` at once. A side button comes in as `mouseup` or as a bridge
 * message; both meet in `handleSignal`, which drops the repeat and lets `unlessInDialog` decide.
 */
import { ArrowLeft } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { classes } from '../classes.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import { Button, type ButtonProps } from './Button.tsx';
import { unlessInDialog } from './openDialogs.ts';

const messages = defineMessages({ back: { id: 'backButton.back', defaultMessage: 'Back' } });

/** One press of a side button arrives from the page and again from the core. */
const SAME_PRESS_MS = 300;
/**
 * In `MouseEvent.button` 3 is back and 4 is forward; both go back here.
 */
const SIDE_BUTTONS = [3, 4];

/**
 * Shared by all mounted back buttons, so one press moves one of them.
 */
let lastPressAt = -Infinity;

function isNewPress(): boolean {
  const now = performance.now();
  // With a press taken at 1000 ms, one at 1040 is dropped and one at 1301 counts. Dropped presses
  // do not move the mark.
  const isNew = now - lastPressAt > SAME_PRESS_MS;
  if (isNew) lastPressAt = now;
  return isNew;
}

type BackButtonProps = Omit<ButtonProps, 'onClick' | 'children'> & {
  /** Called instead of a step back in the history. */
  onClick?: (() => void) | undefined;
  showText?: boolean;
};

/** Goes back; so do the mouse's side buttons while it is shown. */
export function BackButton({
  onClick,
  className,
  variant = 'secondary',
  showText = true,
  ...rest
}: BackButtonProps) {
  const { formatMessage } = useIntl();
  const label = formatMessage(messages.back);

  const goBack = () => {
    if (onClick) onClick();
    else if (history.length > 1) history.back();
    else console.warn('No history to go back to');
  };
  // The effect below subscribes once; through the effect event it still calls the `onClick` of the
  // latest render.
  const handleSignal = useEffectEvent(() => {
    if (isNewPress()) unlessInDialog(goBack);
  });

  useEffect(() => {
    if (!window.desktopBridge) return;
    const listening = new AbortController();
    const handleMouseUp = (event: MouseEvent) => {
      if (!SIDE_BUTTONS.includes(event.button)) return;
      event.preventDefault();
      handleSignal();
    };
    document.addEventListener('mouseup', handleMouseUp, { signal: listening.signal });
    const stopHearingCore = window.desktopBridge.on('mouse-back-button-clicked', () =>
      handleSignal(),
    );
    return () => {
      listening.abort();
      stopHearingCore();
    };
  }, []);

  return (
    <Button
      variant={variant}
      className={classes('rounded-full', className)}
      aria-label={label}
      title={showText ? undefined : label}
      onClick={goBack}
      {...rest}
    >
      <ArrowLeft aria-hidden />
      {showText && label}
    </Button>
  );
}
