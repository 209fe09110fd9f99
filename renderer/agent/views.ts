const routes: Readonly<Record<string, string>> = {
  chat: '/',
  pair: '/pair',
  settings: '/settings',
  sessions: '/sessions',
  schedules: '/schedules',
  recipes: '/recipes',
  skills: '/skills',
  permission: '/permission',
  ConfigureProviders: '/configure-providers',
  extensions: '/extensions',
};

export interface ViewState {
  readonly resumeSessionId?: string | undefined;
  readonly [key: string]: unknown;
}

/** Opens a screen by its name. */
export type SetView = (view: string, state?: ViewState) => void;

export function createSetView(
  navigate: (route: string, options: { state: ViewState | undefined }) => unknown,
): SetView {
  return (view, state) => {
    const route = Object.hasOwn(routes, view) ? (routes[view] ?? '/') : '/';
    const session = view === 'pair' && state?.resumeSessionId;
    const query = session ? `?${new URLSearchParams({ resumeSessionId: session })}` : '';
    navigate(route + query, { state });
  };
}
