import { type ComponentType, use } from 'react';
import { listSavedRecipes } from '../../agent/recipes/savedRecipes.ts';
import { OnboardingGuard } from '../../account/sign-in/OnboardingGuard.tsx';
import { UpdateReadyPrompt } from '../../account/updates/UpdateReadyPrompt.tsx';
import { ConnectorDialogHost } from '../../channels/connectors/ConnectorDialogHost.tsx';
import { RecipeParameterModalHost } from '../../chat/recipes/RecipeParameterModalHost.tsx';
import { RecipeWarningModalHost } from '../../chat/recipes/RecipeWarningModalHost.tsx';
import { ModelAndProviderProvider } from '../../models/ModelAndProviderProvider.tsx';
import { PhoneChatAccessProvider } from '../../phone/conversations/PhoneChatAccessProvider.tsx';
import { ExtensionInstallModal } from '../../settings/extensions/links/ExtensionInstallModal.tsx';
import { FeaturesProvider } from '../config/FeaturesContext.tsx';
import { PartBoundary } from '../failures/PartBoundary.tsx';
import { offerScreenCode } from '../navigation/prefetch.ts';
import { NavigationPanel } from '../../sessions/NavigationPanel.tsx';
import { QuickSessionSearchDialog } from '../../sessions/QuickSessionSearchDialog.tsx';
import { PairRouteWrapper } from './PairRouteWrapper.tsx';
import {
  useExtensionsProps,
  useHomeProps,
  useMatrixProps,
  usePermissionProps,
  useProviderProps,
  useSettingsProps,
} from './routeProps.ts';

type Screen<Props> = ComponentType<Props> & { fetchCode?: (() => Promise<unknown>) | undefined };

/**
 * A screen whose code comes when it is first shown, at the latest. React leaves an empty place for a
 * third of a second wherever it has to wait for code, so it also comes when its entry is reached.
 * `ahead`: `first` while the account is still checked, `idle` once the window has nothing to do.
 */
function screen<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  ahead?: 'first' | 'idle',
): Screen<Props> {
  let Loaded: ComponentType<Props> | undefined;
  let loading: Promise<ComponentType<Props>> | undefined;
  const fetchCode = () => (loading ??= load().then((component) => (Loaded = component)));
  if (ahead === 'first') void fetchCode();
  if (ahead === 'idle') requestIdleCallback(() => void fetchCode());
  function Content(props: Props) {
    const Component = Loaded ?? use(fetchCode());
    return <Component {...props} />;
  }
  function LateScreen(props: Props) {
    return (
      <PartBoundary>
        <Content {...props} />
      </PartBoundary>
    );
  }
  return Object.assign(LateScreen, { fetchCode });
}

/** A screen that asks something of the window. */
function withProps<Props extends object>(
  Inner: Screen<Props>,
  useProps: () => Props,
): Screen<object> {
  const Outer = () => <Inner {...useProps()} />;
  return Object.assign(Outer, { fetchCode: Inner.fetchCode });
}

/** What the window joins around and beside the screens of `routes`. */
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
    'first',
  ),
  MatrixDock: screen(() =>
    import('../../channels/matrix/MatrixDock.tsx').then((module) => module.MatrixDock),
  ),
  StandaloneAppView: screen(() =>
    import('../../chat/apps/StandaloneAppView.tsx').then((m) => m.StandaloneAppView),
  ),
};

/** The screens inside the frame by their addresses. */
export const routes: Readonly<Record<string, Screen<object>>> = {
  '/': withProps(
    screen(() => import('../../composer/home/NewTaskHome.tsx').then((m) => m.NewTaskHome), 'first'),
    useHomeProps,
  ),
  '/pair': PairRouteWrapper,
  '/matrix': withProps(
    screen(() => import('../../composer/home/MatrixHome.tsx').then((m) => m.MatrixHome)),
    useMatrixProps,
  ),
  '/configure-providers': withProps(
    screen(() =>
      import('../../models/providers/ProviderSettings.tsx').then((m) => m.ProviderSettings),
    ),
    useProviderProps,
  ),
  '/settings': withProps(
    screen(() => import('../../settings/SettingsView.tsx').then((m) => m.SettingsView)),
    useSettingsProps,
  ),
  '/extensions': withProps(
    screen(() =>
      import('../../settings/extensions/ExtensionsView.tsx').then((m) => m.ExtensionsView),
    ),
    useExtensionsProps,
  ),
  '/permission': withProps(
    screen(() =>
      import('../../settings/permissions/PermissionSettingsView.tsx').then(
        (m) => m.PermissionSettingsView,
      ),
    ),
    usePermissionProps,
  ),
  '/apps': screen(() => import('../../settings/discover/AppsView.tsx').then((m) => m.AppsView)),
  '/skills': screen(() => import('../../settings/skills/SkillsView.tsx').then((m) => m.SkillsView)),
  '/phone/:conversationId': screen(() =>
    import('../../phone/conversations/PhoneConversationRoute.tsx').then(
      (m) => m.PhoneConversationRoute,
    ),
  ),
  '/sessions': screen(
    () => import('../../sessions/history/SessionsRoute.tsx').then((m) => m.SessionsRoute),
    'idle',
  ),
  '/schedules': screen(() =>
    import('../../schedules/SchedulesView.tsx').then((m) => m.SchedulesView),
  ),
  '/recipes': screen(() => {
    // The agent reads every file for its first list, so it begins while the code comes.
    listSavedRecipes().catch(() => undefined);
    return import('../../workflows/RecipesView.tsx').then((m) => m.RecipesView);
  }),
  '/library': screen(() =>
    import('../../workspace/library/LibraryRoute.tsx').then((m) => m.LibraryRoute),
  ),
};

for (const [path, { fetchCode }] of Object.entries(routes)) {
  if (fetchCode) offerScreenCode(path, fetchCode);
}
