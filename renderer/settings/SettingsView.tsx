/*
 * Shows the settings as a vertical list of tabs beside the panel of the active one. The wanted tab
 * is kept in state, set by the section of a link or by the user's choice, while the active tab is
 * worked out anew in each render from the tabs that the agent's features allow. The two differ as
 * long as the wanted tab is not offered. The back button and Escape both leave through `onClose`.
 */
import { Tabs } from '@base-ui/react/tabs';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { SetView, ViewState } from '../agent/views.ts';
import { classes } from '../shell/classes.ts';
import { useFeatures } from '../shell/config/FeaturesContext.tsx';
import { defineMessages, type MessageDescriptor, useIntl } from '../shell/i18n.ts';
import { useNavigationContext } from '../shell/navigation/NavigationContext.tsx';
import { useWindowButtons } from '../shell/navigation/useWindowButtons.ts';
import { BackButton } from '../shell/ui/BackButton.tsx';
import { isEscape } from '../shell/ui/keys.ts';
import { ScrollArea } from '../shell/ui/ScrollArea.tsx';
import { findSettingsTab, settingsTabs } from './settingsTabs.tsx';

const messages = defineMessages({
  title: { id: 'settingsView.title', defaultMessage: 'Settings' },
});

/** What takes an Escape for itself while it is open. */
const LAYERS = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]';

/**
 * The effect event sees the latest `onClose`, so the listener can stay registered from mount to
 * unmount although callers may pass a new function each time.
 */
function useCloseOnEscape(onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      // A held key repeats: without the last check, the Escape that closed a dialog could go on to
      // close the settings too.
      if (!isEscape(event) || event.defaultPrevented || event.repeat) return;
      // This looks at the ancestors of the target, so a layer keeps its Escape only while the
      // focus is inside it.
      if (event.target instanceof Element && event.target.closest(LAYERS)) return;
      // A field that saves when it is left keeps what was typed.
      if (event.target instanceof HTMLElement) event.target.blur();
      // `blur()` runs the blur handlers before it returns, so a field has begun to save by the
      // time the view closes.
      close();
    };
    // The window hears the key after the listeners that dialogs put on the document.
    window.addEventListener('keydown', handleKeyDown);
    return () => window.removeEventListener('keydown', handleKeyDown);
  }, []);
}

/** The chosen tab, which follows `section` whenever that names one anew. */
function useActiveTab(section: unknown) {
  const [state, setState] = useState({ section, tab: findSettingsTab(section) });
  // Setting state while rendering makes React render again at once, before anything with the old
  // tab is painted. The section is remembered beside the tab, so a tab chosen by the user holds
  // until a different section arrives. A new section that names no tab leaves the present one.
  if (state.section !== section) setState({ section, tab: findSettingsTab(section) ?? state.tab });
  const choose = (value: unknown) => setState({ section, tab: findSettingsTab(value) });
  return [state.tab ?? settingsTabs[0]!, choose] as const;
}

interface SettingsViewProps {
  onClose: () => void;
  setView: SetView;
  viewOptions: ViewState;
}

export function SettingsView({ onClose, setView, viewOptions }: SettingsViewProps) {
  const { formatMessage } = useIntl();
  const features = useFeatures();
  // A tab that names no feature is shown for every agent.
  const shownTabs = settingsTabs.filter(({ feature }) => !feature || features[feature]);
  const { navWidth } = useNavigationContext();
  const clearsButtons = useWindowButtons();
  const [wanted, choose] = useActiveTab(viewOptions['section']);
  // A tab that this agent does not offer is waited for: what it can do is known a little later.
  const active = shownTabs.find(({ value }) => value === wanted.value) ?? settingsTabs[0]!;
  // Only the active tab's button receives this ref, so the focus on mount lands on the tab whose
  // panel is open.
  const activeButton = useRef<HTMLButtonElement>(null);
  useCloseOnEscape(onClose);
  // Whoever came by keyboard goes on from here.
  useEffect(() => activeButton.current?.focus(), []);
  const word = (label: MessageDescriptor | string) =>
    typeof label === 'string' ? label : formatMessage(label);

  // `activateOnFocus` makes the arrow keys switch tabs as they move the focus. The key on the
  // panel mounts it afresh for each tab, so scroll position and section state do not carry over;
  // that is also why the sections can use their place as key.
  return (
    <Tabs.Root
      orientation="vertical"
      value={active.value}
      onValueChange={choose}
      className="flex h-full"
    >
      <aside
        aria-label={formatMessage(messages.title)}
        style={{ width: navWidth }}
        className={classes(
          'shrink-0 overflow-y-auto border-r px-2 py-3.5',
          clearsButtons && 'pt-12',
        )}
      >
        <BackButton size="sm" className="ov-no-drag mb-3.5 flex" onClick={onClose} />
        <Tabs.List activateOnFocus aria-label={formatMessage(messages.title)}>
          {shownTabs.map(({ value, label, icon: Icon }) => (
            <Tabs.Tab
              key={value}
              value={value}
              ref={value === active.value ? activeButton : undefined}
              className="flex h-8 w-full items-center gap-2.5 rounded-md px-3 text-left text-sm hover:bg-row-hover data-active:bg-background-tertiary"
            >
              <Icon
                className="size-4 shrink-0 text-text-secondary"
                strokeWidth={1.75}
                aria-hidden
              />
              <span className="truncate">{word(label)}</span>
            </Tabs.Tab>
          ))}
        </Tabs.List>
      </aside>
      <Tabs.Panel
        key={active.value}
        value={active.value}
        tabIndex={-1}
        className="flex min-w-0 flex-1 flex-col pt-12 outline-none focus-visible:shadow-none"
      >
        <h1 className="mx-auto w-full max-w-3xl px-6 pb-3 text-heading-lg">{word(active.label)}</h1>
        <ScrollArea className="min-h-0 flex-1">
          <div className="mx-auto flex max-w-3xl flex-col gap-3 px-6 pt-1 pb-10">
            {active.sections.map((Section, place) => (
              <Section key={place} setView={setView} />
            ))}
          </div>
        </ScrollArea>
      </Tabs.Panel>
    </Tabs.Root>
  );
}
