import { type ComponentType, use } from 'react';
import { listSavedRecipes } from '../../agent/recipes/savedRecipes.ts';
import type { SetView } from '../../agent/views.ts';
import { OnboardingGuard } from '../../account/sign-in/OnboardingGuard.tsx';
import { UpdateReadyPrompt } from '../../account/updates/UpdateReadyPrompt.tsx';
import { ConnectorDialogHost } from '../../channels/connectors/ConnectorDialogHost.tsx';
import { RecipeParameterModalHost } from '../../chat/recipes/RecipeParameterModalHost.tsx';
import { RecipeWarningModalHost } from '../../chat/recipes/RecipeWarningModalHost.tsx';
import type { Draft } from '../../composer/input/drafts.ts';
import type { Selections } from '../../composer/sending/keptSelections.ts';
import { ModelAndProviderProvider } from '../../models/ModelAndProviderProvider.tsx';
import { PhoneChatAccessProvider } from '../../phone/conversations/PhoneChatAccessProvider.tsx';
import { ExtensionInstallModal } from '../../settings/extensions/links/ExtensionInstallModal.tsx';
import { FeaturesProvider } from '../config/FeaturesContext.tsx';
import { PartBoundary } from '../failures/PartBoundary.tsx';
import type { LiveVoiceController } from '../liveVoice.ts';
import { offerScreenCode } from '../navigation/prefetch.ts';
import { NavigationPanel } from '../../sessions/NavigationPanel.tsx';
import { QuickSessionSearchDialog } from '../../sessions/QuickSessionSearchDialog.tsx';

interface Fetching {
  /** `first`: while the account is still checked. `idle`: once the window has nothing to do. */
  ahead?: 'first' | 'idle';
  /** The route that shows it, whose entries call `prefetchScreen`. */
  path?: string;
}

/**
 * A screen whose code comes when it is first shown, at the latest. React leaves an empty place for a
 * third of a second wherever it has to wait for code, so it also comes when its entry is reached.
 */
function screen<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { ahead, path }: Fetching = {},
) {
  let Loaded: ComponentType<Props> | undefined;
  let loading: Promise<ComponentType<Props>> | undefined;
  const fetchCode = () => (loading ??= load().then((component) => (Loaded = component)));
  if (ahead === 'first') void fetchCode();
  if (ahead === 'idle') requestIdleCallback(() => void fetchCode());
  if (path) offerScreenCode(path, fetchCode);
  function Content(props: Props) {
    const Component = Loaded ?? use(fetchCode());
    return <Component {...props} />;
  }
  return function Screen(props: Props) {
    return (
      <PartBoundary>
        <Content {...props} />
      </PartBoundary>
    );
  };
}

interface NewTaskHomeProps {
  setView: SetView;
  /** The text typed so far and what was chosen with it; they outlive the screen. */
  draftRef: Draft;
  selectionDraftRef: Selections;
  liveVoice: LiveVoiceController;
}

/** Every screen and part that the window joins. */
export const screens = {
  // Shared states around the routes
  FeaturesProvider,
  ModelAndProviderProvider,
  PhoneChatAccessProvider,
  OnboardingGuard,

  // Beside the routes
  UpdateReadyPrompt,
  ConnectorDialogHost,
  // Imported directly, not by `screen`: it must hear the core from the first moment.
  ExtensionInstallModal,
  RecipeWarningModalHost,
  RecipeParameterModalHost,

  // The frame
  NavigationPanel,
  QuickSessionSearchDialog,
  PairSessionsHost: screen(
    () => import('../../chat/PairSessionsHost.tsx').then((m) => m.PairSessionsHost),
    { ahead: 'first' },
  ),
  MatrixDock: screen(() =>
    import('../../channels/matrix/MatrixDock.tsx').then((module) => module.MatrixDock),
  ),

  // The routes
  NewTaskHome: screen<NewTaskHomeProps>(
    () => import('../../composer/home/NewTaskHome.tsx').then((module) => module.NewTaskHome),
    { ahead: 'first' },
  ),
  MatrixHome: screen<NewTaskHomeProps>(
    () => import('../../composer/home/MatrixHome.tsx').then((module) => module.MatrixHome),
    { path: '/matrix' },
  ),
  ProviderSettings: screen(
    () => import('../../models/providers/ProviderSettings.tsx').then((m) => m.ProviderSettings),
    { path: '/configure-providers' },
  ),
  StandaloneAppView: screen(() =>
    import('../../chat/apps/StandaloneAppView.tsx').then((m) => m.StandaloneAppView),
  ),
  SettingsView: screen(
    () => import('../../settings/SettingsView.tsx').then((m) => m.SettingsView),
    { path: '/settings' },
  ),
  ExtensionsView: screen(
    () => import('../../settings/extensions/ExtensionsView.tsx').then((m) => m.ExtensionsView),
    { path: '/extensions' },
  ),
  AppsView: screen(() => import('../../settings/discover/AppsView.tsx').then((m) => m.AppsView), {
    path: '/apps',
  }),
  PhoneConversationRoute: screen(
    () =>
      import('../../phone/conversations/PhoneConversationRoute.tsx').then(
        (module) => module.PhoneConversationRoute,
      ),
    { path: '/phone' },
  ),
  SessionsRoute: screen(
    () => import('../../sessions/history/SessionsRoute.tsx').then((module) => module.SessionsRoute),
    { ahead: 'idle' },
  ),
  SchedulesView: screen(
    () => import('../../schedules/SchedulesView.tsx').then((module) => module.SchedulesView),
    { path: '/schedules' },
  ),
  RecipesView: screen(
    () => {
      // The agent reads every file for its first list, so it begins while the code comes.
      listSavedRecipes().catch(() => undefined);
      return import('../../workflows/RecipesView.tsx').then((m) => m.RecipesView);
    },
    { path: '/recipes' },
  ),
  LibraryRoute: screen(
    () => import('../../workspace/library/LibraryRoute.tsx').then((module) => module.LibraryRoute),
    { path: '/library' },
  ),
  SkillsView: screen(
    () => import('../../settings/skills/SkillsView.tsx').then((m) => m.SkillsView),
    { path: '/skills' },
  ),
  PermissionSettingsView: screen(() =>
    import('../../settings/permissions/PermissionSettingsView.tsx').then(
      (m) => m.PermissionSettingsView,
    ),
  ),
};
