/*
 * Draws one provider as a list item with its name, description and one button, and a dashed item
 * that starts a new custom provider. Both are framed by CardContainer, which arranges and dims
 * what it is given. ProviderCard works out the texts from the provider's details and passes its
 * props on to DefaultCardButtons, which chooses between launching and configuring. No state is
 * kept here; clicks leave through the parent's callbacks. Where a button's overlay covers the
 * card, stacking order decides which element gets the pointer.
 */
import { CircleCheck, Plus, Rocket, SlidersVertical } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ProviderDetails } from '../../agent/providers/providers.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';

const messages = defineMessages({
  addProvider: { id: 'providerGrid.addProvider', defaultMessage: 'Add Provider' },
  unknownProvider: { id: 'providerCard.unknownProvider', defaultMessage: 'Unknown Provider' },
  deprecatedReplacement: {
    id: 'providerCard.deprecatedReplacement',
    defaultMessage: 'Deprecated — use {replacement} instead.',
  },
  configuredProvider: {
    id: 'stringUtils.configuredProvider',
    defaultMessage: '{name} provider is configured',
  },
  configure: { id: 'cardButtons.configure', defaultMessage: 'Configure' },
  launch: { id: 'cardButtons.launch', defaultMessage: 'Launch' },
  configureSettings: {
    id: 'defaultCardButtons.configureSettings',
    defaultMessage: 'Configure {name} settings',
  },
  editSettings: { id: 'defaultCardButtons.editSettings', defaultMessage: 'Edit {name} settings' },
  getStarted: {
    id: 'defaultCardButtons.getStarted',
    defaultMessage: 'Get started with nimbrel!',
  },
});

interface CardContainerProps {
  header?: ReactNode;
  body: ReactNode;
  /**
   * Dims the header and drops the hover border. The button in the body keeps its full strength,
   * because an unconfigured provider can still be set up during onboarding.
   */
  grayedOut?: boolean;
  testId?: string;
  borderStyle?: 'solid' | 'dashed';
}

/**
 * The `relative` on the list item anchors the overlay from `wholeCard`; without it the overlay
 * would stretch over some outer box. A card with a header pushes header and body apart, one
 * without centres its body.
 */
function CardContainer(props: CardContainerProps) {
  const { header, body, grayedOut = false, testId, borderStyle = 'solid' } = props;
  return (
    <li
      data-testid={testId}
      className={classes(
        'relative flex h-42 flex-col rounded-lg border bg-background-primary p-3 transition-colors duration-[120ms]',
        borderStyle === 'dashed' && 'border-dashed border-border-secondary',
        header ? 'justify-between' : 'items-center justify-center',
        !grayedOut && 'hover:border-border-tertiary',
      )}
    >
      {header && <div className={grayedOut ? 'min-h-0 opacity-50' : 'min-h-0'}>{header}</div>}
      {body}
    </li>
  );
}

/** Makes a button answer for its whole card. */
const wholeCard = 'after:absolute after:inset-0 after:rounded-lg';

interface ProviderCardProps {
  provider: ProviderDetails;
  onConfigure: () => void;
  onLaunch: () => void;
  isOnboarding: boolean;
}

export function ProviderCard(props: ProviderCardProps) {
  const { provider, isOnboarding } = props;
  const { formatMessage } = useIntl();
  const { metadata, is_configured: isConfigured } = provider;
  const unknown = formatMessage(messages.unknownProvider);
  // `||` instead of `??` lets an empty display name fall through too: '' with the name 'p' gives
  // 'p'.
  const name = metadata.display_name || provider.name || unknown;
  const replacement = provider.replacement || unknown;
  // The notice is appended to the description: 'Models of P' with the replacement 'q' becomes
  // 'Models of P Deprecated — use q instead.'
  const description = provider.deprecated
    ? `${metadata.description} ${formatMessage(messages.deprecatedReplacement, { replacement })}`
    : metadata.description;
  // Serves as tooltip and as screen reader text, since the icon itself is hidden from assistive
  // technology. The badge is raised above the button's overlay so that hovering still reaches its
  // title.
  const configured = formatMessage(messages.configuredProvider, { name });
  return (
    <CardContainer
      testId={`provider-card-${provider.name.toLowerCase()}`}
      grayedOut={isOnboarding && !isConfigured}
      header={
        <>
          <div className="flex items-center gap-2">
            <h2 className="min-w-0 flex-1 truncate text-md" title={name}>
              {name}
            </h2>
            {isConfigured && (
              <span title={configured} className="relative z-1 text-text-success">
                <CircleCheck className="size-4" strokeWidth={1.75} aria-hidden />
                <span className="sr-only">{configured}</span>
              </span>
            )}
          </div>
          {/* The text lies above the button's area so that it can scroll, and passes clicks on. */}
          <p
            role="presentation"
            className="relative z-1 mt-1 max-h-[72px] cursor-pointer overflow-y-auto text-xs wrap-anywhere text-text-secondary"
            onClick={isOnboarding ? undefined : props.onConfigure}
          >
            {description}
          </p>
        </>
      }
      body={<DefaultCardButtons {...props} name={name} />}
    />
  );
}

/**
 * Picks the button from two flags. Configured during onboarding gives Launch; the other three
 * combinations give Configure, with a label that depends on whether settings exist.
 */
function DefaultCardButtons(props: ProviderCardProps & { name: string }) {
  const { provider, isOnboarding, onConfigure, onLaunch, name } = props;
  const { formatMessage } = useIntl();
  if (provider.is_configured && isOnboarding) {
    return (
      <Button
        size="sm"
        data-testid="provider-launch-button"
        title={formatMessage(messages.getStarted)}
        className="self-start"
        onClick={onLaunch}
      >
        <Rocket aria-hidden />
        {formatMessage(messages.launch)}
      </Button>
    );
  }
  // Names the provider, because the visible word 'Configure' is the same on card after card and
  // would not tell them apart when read aloud.
  const label = formatMessage(
    provider.is_configured ? messages.editSettings : messages.configureSettings,
    { name },
  );
  // During onboarding the overlay is left out, so the button answers for its own area alone. The
  // description in ProviderCard follows the same condition; change both together.
  return (
    <Button
      variant="outline"
      size="sm"
      title={label}
      aria-label={label}
      className={classes('self-start', !isOnboarding && wholeCard)}
      onClick={onConfigure}
    >
      <SlidersVertical className="size-3.5 rotate-90" aria-hidden />
      {formatMessage(messages.configure)}
    </Button>
  );
}

/**
 * Passes no header, so the button sits in the centre, and its overlay makes the full dashed area
 * clickable.
 */
export function AddCustomProviderCard({ onClick }: { onClick: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <CardContainer
      testId="add-custom-provider-card"
      borderStyle="dashed"
      body={
        <Button
          variant="ghost"
          className={classes('hover:bg-transparent', wholeCard)}
          onClick={onClick}
        >
          <Plus aria-hidden />
          {formatMessage(messages.addProvider)}
        </Button>
      }
    />
  );
}
