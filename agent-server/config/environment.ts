import type { ConfigStore } from '../contracts.ts';

type Environment = Record<string, string | undefined>;

const SERVER_SECRET = 'NIMBREL_SERVER__SECRET_KEY';

/** Keys the agent server itself uses. The user's own tokens stay, their commands rely on them. */
const ownKeys = /^(ORVANE_\w+_(BRIDGE|KEY)|(OPENAI|ANTHROPIC|TYPESAFE|CUSTOM_\w+)_API_KEY)$/i;

const secretLike = /(KEY|TOKEN|SECRET|PASSWORD|PASSWD|CREDENTIALS?|AUTH|COOKIE|_BRIDGE)$/i;

export const isSecretName = (name: string): boolean => secretLike.test(name);

/** Nothing in this program but its own door may see the server's secret. */
export function withoutOwnSecrets(environment: Environment): Environment {
  return withoutNames(environment, (name) => name.toUpperCase() === SERVER_SECRET);
}

/** What commands of the user get: their environment, without the agent server's own keys. */
export function commandEnvironment(): Environment {
  return withoutNames(withoutOwnSecrets(process.env), (name) => ownKeys.test(name));
}

/** What an extension gets: no secret but those that its record names. */
export async function extensionEnvironment(
  envKeys: readonly string[],
  config: ConfigStore,
): Promise<Record<string, string>> {
  const environment = withoutNames(withoutOwnSecrets(process.env), isSecretName);
  for (const name of envKeys) environment[name] = await config.secret(name);
  return definedOnly(environment);
}

function withoutNames(environment: Environment, drop: (name: string) => boolean): Environment {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !drop(name)));
}

function definedOnly(environment: Environment): Record<string, string> {
  const entries = Object.entries(environment);
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
}
