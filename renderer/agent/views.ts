/**
 * Turns the name of a view into a route and hands it to the given `navigate` function, together
 * with the view's state.
 */
export const viewRoutes: Readonly<Record<string, string>> = {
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

export type SetView = (view: string, state?: ViewState) => void;

/** The address of a session in the chat view. */
export function pairSessionPath(sessionId: string): string {
  return `/pair?${new URLSearchParams({ resumeSessionId: sessionId })}`;
}

export function createSetView(
  navigate: (route: string, options: { state: ViewState | undefined }) => unknown,
): SetView {
  return (view, state) => {
    // Only own keys count, so a name such as `toString` leads to `/` like any unknown view.
    const route = Object.hasOwn(viewRoutes, view) ? (viewRoutes[view] ?? '/') : '/';
    // A session id matters for `pair` alone: `s1` gives `/pair?resumeSessionId=s1`, an empty id
    // plain `/pair`.
    const session = view === 'pair' && state?.resumeSessionId;
    navigate(session ? pairSessionPath(session) : route, { state });
  };
}
