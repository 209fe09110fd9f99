/*
 * Lays out the app settings page: appearance, theme, language, the sharing of usage counts, help
 * and version. Nothing is drawn until the stored switches have been loaded, since the first card
 * is built from them. The sharing checkbox works on its own and reads its choice back after each
 * change. The help card depends on a published link and the version card on a configured version,
 * so either can be absent.
 */
import { useId, useState } from 'react';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isPublished, projectLinks } from '../../shell/projectLinks.ts';
import { ThemeSelector } from '../../shell/theme/ThemeSelector.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Card } from '../../shell/ui/Card.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { AppIcon } from '../../shell/ui/images.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { readUsageCountsOptIn, setUsageCountsOptIn } from '../../shell/usageEvents.ts';
import { useCoreValue } from '../useAppSetting.ts';
import { AppearanceCard } from './AppearanceCard.tsx';
import { loadAppSwitches } from './appSwitches.ts';
import { LanguageCard } from './LanguageCard.tsx';

const messages = defineMessages({
  theme: { id: 'settings.theme.title', defaultMessage: 'Theme' },
  themeHint: {
    id: 'settings.theme.description',
    defaultMessage: 'Customize the look and feel of Orvane',
  },
  help: { id: 'settings.help.title', defaultMessage: 'Help & feedback' },
  helpHint: {
    id: 'settings.help.description',
    defaultMessage: 'Help us improve nimbrel by reporting issues or requesting new features',
  },
  reportBug: { id: 'settings.help.reportBug', defaultMessage: 'Report a Bug' },
  requestFeature: { id: 'settings.help.requestFeature', defaultMessage: 'Request a Feature' },
  version: { id: 'settings.version.title', defaultMessage: 'Version' },
});

/**
 * Only an explicit 'yes' counts as consent; any other answer leaves the box unchecked.
 */
const isSharingUsage = () => readUsageCountsOptIn() === 'yes';

function UsageSharingToggle() {
  // The function itself is passed, so React calls it for the first render only.
  const [isSharing, setSharing] = useState(isSharingUsage);
  // Ties the explanation below to the checkbox, so that screen readers announce both.
  const hintId = useId();
  const change = (isWanted: boolean) => {
    setUsageCountsOptIn(isWanted);
    // The stored choice is read after the write, so the box shows what was really kept and not
    // merely what was clicked.
    setSharing(isSharingUsage());
  };
  return (
    <Card className="gap-0 px-4">
      <Checkbox
        checked={isSharing}
        aria-describedby={hintId}
        onChange={(event) => change(event.target.checked)}
      >
        分享使用次数给 Orvane
      </Checkbox>
      <p id={hintId} className="pl-6 text-xs text-pretty text-text-secondary">
        仅按天汇总登录方式、功能使用和异常次数。不包含对话、文件或代码。关闭后不影响登录、积分和订单记录。
      </p>
    </Card>
  );
}

/**
 * The labels stay descriptors here, because `formatMessage` exists only inside a component.
 */
const feedbackForms = [
  { template: 'bug_report.md', label: messages.reportBug },
  { template: 'feature_request.md', label: messages.requestFeature },
];

/**
 * Each button appends its own query, such as `?template=bug_report.md`, so `projectLinks.newIssue`
 * must not carry a query already.
 */
function HelpCard() {
  const { formatMessage } = useIntl();
  return (
    <SettingsCard
      title={formatMessage(messages.help)}
      description={formatMessage(messages.helpHint)}
      action={feedbackForms.map(({ template, label }) => (
        <Button
          key={template}
          variant="outline"
          size="sm"
          onClick={() =>
            void desktopBridge.openExternal(`${projectLinks.newIssue}?template=${template}`)
          }
        >
          {formatMessage(label)}
        </Button>
      ))}
    />
  );
}

export function AppSettingsSection() {
  const { formatMessage } = useIntl();
  // Both hooks have to stay above the early return below, since React needs the same hooks in the
  // same order on every render.
  const [switches] = useCoreValue(loadAppSwitches);
  // Without a version the last card is left out.
  const version = appConfig.get('NIMBREL_VERSION');
  // The first card's height depends on the answer; the others would jump.
  if (!switches) return null;
  return (
    <>
      <AppearanceCard stored={switches} />
      <SettingsCard
        title={formatMessage(messages.theme)}
        description={formatMessage(messages.themeHint)}
      >
        <ThemeSelector hideTitle horizontal />
      </SettingsCard>
      <LanguageCard />
      <UsageSharingToggle />
      {isPublished(projectLinks.newIssue) && <HelpCard />}
      {version && (
        <SettingsCard
          title={formatMessage(messages.version)}
          action={
            <>
              <AppIcon className="size-8" />
              <span className="font-mono text-lg">{version}</span>
            </>
          }
        />
      )}
    </>
  );
}
