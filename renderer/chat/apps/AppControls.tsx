/*
 * Draws the controls around an embedded app for each way of displaying it: inline, filling the
 * window, or as a floating picture-in-picture window. None of these components changes the mode
 * itself. They report the wanted mode through onChange and draw what the display they are given
 * says. The buttons for switching to another mode are shared, while the way back to inline is
 * drawn separately by each form that needs it.
 */
import { Maximize2, Minimize2, PictureInPicture2, X } from 'lucide-react';
import { getPlatform } from '../../shell/config/builtinExtensions.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { appMessages } from './appMessages.ts';
import type { AppDisplay, McpAppDisplayMode } from './displayModes.ts';
import { pipHandles } from './pipGeometry.ts';
import type { PipControls } from './usePipGeometry.ts';

/**
 * The attribute that takes this only announces the keys to assistive technology; it binds nothing.
 * Its format is a list separated by spaces.
 */
const ARROW_KEYS = 'ArrowUp ArrowDown ArrowLeft ArrowRight';

interface ControlsProps {
  display: AppDisplay;
  title: string;
  onChange: (mode: McpAppDisplayMode) => void;
}

/**
 * Inline is left out because the header, the floating window and the placeholder each have their
 * own button for it.
 */
const otherModes = [
  { mode: 'fullscreen', label: appMessages.fullscreen, Icon: Maximize2 },
  { mode: 'pip', label: appMessages.pictureInPicture, Icon: PictureInPicture2 },
] as const;

function ModeButtons({ display: { activeMode, effectiveModes }, onChange }: ControlsProps) {
  const { formatMessage } = useIntl();
  // A mode gets a button if it is available and not already active. For an inline app with inline
  // and fullscreen available, only the fullscreen button remains; with inline alone, nothing is
  // rendered.
  return otherModes
    .filter(({ mode }) => mode !== activeMode && effectiveModes.includes(mode))
    .map(({ mode, label, Icon }) => (
      <IconButton
        key={mode}
        data-mode-button
        label={formatMessage(label)}
        size={activeMode === 'fullscreen' ? 'default' : 'sm'}
        onClick={() => onChange(mode)}
      >
        <Icon aria-hidden />
      </IconButton>
    ));
}

/**
 * The box has a border and padding, so it is hidden by its empty variant when there is no mode to
 * switch to.
 */
export function InlineControls(props: ControlsProps) {
  return (
    <div className="ov-app-buttons absolute top-2 right-2 flex rounded-md border bg-background-primary p-px transition-opacity duration-[120ms] empty:hidden">
      <ModeButtons {...props} />
    </div>
  );
}

/**
 * The exit button doesn't depend on the available modes, so there is a way back even when no other
 * button is shown.
 */
export function FullscreenHeader(props: ControlsProps) {
  const { formatMessage } = useIntl();
  return (
    <header className="ov-drag relative grid h-12 shrink-0 place-items-center border-b px-56">
      <b className="max-w-full truncate">{props.title}</b>
      {/* Windows draws its own buttons into the corner. */}
      <div
        className={`absolute flex gap-1 ${getPlatform() === 'win32' ? 'right-[146px]' : 'right-3'}`}
      >
        <ModeButtons {...props} />
        <IconButton
          data-mode-button
          data-exit
          label={formatMessage(appMessages.exitFullscreenTitle)}
          aria-label={formatMessage(appMessages.exitFullscreen)}
          onClick={() => props.onChange('inline')}
        >
          <Minimize2 aria-hidden />
        </IconButton>
      </div>
    </header>
  );
}

/**
 * Without an argument, handlersOf gives the handlers of the bar, which moves the window; with a
 * handle it gives those for resizing from there. The move button fills the bar: the title lets the
 * pointer through to it, and the mode buttons come later and are positioned, so they lie on top
 * and get their own clicks. Of the handles only the one at the bottom right has a label and can be
 * reached by keyboard. The others are kept from the tab order and from assistive technology, since
 * they would only repeat it.
 */
export function PipChrome({ pip, ...props }: ControlsProps & { pip: PipControls }) {
  const { formatMessage } = useIntl();
  return (
    <>
      <div className="ov-pip-bar">
        <button
          type="button"
          data-mode-button
          aria-label={formatMessage(appMessages.movePipWindow)}
          aria-keyshortcuts={ARROW_KEYS}
          className="absolute inset-0 cursor-grab touch-none rounded-t-lg active:cursor-grabbing"
          {...pip.handlersOf()}
        />
        <span className="pointer-events-none col-start-2 truncate">{props.title}</span>
        <div className="relative flex justify-end">
          <ModeButtons {...props} />
          <IconButton
            size="sm"
            label={formatMessage(appMessages.close)}
            onClick={() => props.onChange('inline')}
          >
            <X aria-hidden />
          </IconButton>
        </div>
      </div>
      {pipHandles.map((handle) => (
        <button
          key={handle}
          type="button"
          className="ov-pip-handle"
          data-handle={handle}
          {...(handle === 'bottom-right'
            ? {
                'aria-label': formatMessage(appMessages.resizePipWindow),
                'aria-keyshortcuts': ARROW_KEYS,
              }
            : { 'aria-hidden': true, tabIndex: -1 })}
          {...pip.handlersOf(handle)}
        />
      ))}
    </>
  );
}

/**
 * Stands in for an app that is shown in the floating window; a click on it asks for the inline
 * mode again.
 */
export function PipPlaceholder({ onChange }: ControlsProps) {
  const { formatMessage } = useIntl();
  return (
    <div className="grid h-full place-items-center rounded-lg border border-dashed border-border-secondary">
      <Button variant="ghost" size="sm" onClick={() => onChange('inline')}>
        <PictureInPicture2 aria-hidden />
        {formatMessage(appMessages.playingInPip)}
      </Button>
    </div>
  );
}
