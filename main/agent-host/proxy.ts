/*
 * Decides how connections find a proxy. Proxy variables in the environment are turned into rules
 * for two Electron sessions; without them a local relay is started that asks the platform for the
 * way to each host. The relay's address is kept as a promise, so that callers may ask for it while
 * it is still starting.
 */
import { type Session, session } from 'electron';
import { serviceOrigin } from '../cloud/serviceOrigin.ts';
import { mainLog } from '../lib/log.ts';
import { readProxyAnswer, startProxyRelay } from './proxyRelay.ts';

type Environment = Record<string, string | undefined>;

export function proxyFromEnvironment(
  environment: Environment,
): { proxyRules: string; proxyBypassRules: string } | null {
  // The first variable that is not empty wins, so an empty HTTPS_PROXY does not hide a filled
  // http_proxy.
  const proxyRules = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']
    .map((name) => environment[name])
    .find(Boolean);
  if (!proxyRules) return null;
  const excluded = (environment['NO_PROXY'] || environment['no_proxy'] || '')
    .split(/[,;]/)
    .map((host) => host.trim())
    .filter(Boolean);
  // The set drops repeated hosts, and local addresses bypass the proxy whatever the environment
  // says.
  const bypass = new Set([...excluded, 'localhost', '127.0.0.1']);
  return { proxyRules, proxyBypassRules: [...bypass].join(',') };
}

export async function configureSessionProxy(
  first: Session,
  second: Session,
  environment: Environment,
): Promise<void> {
  const proxy = proxyFromEnvironment(environment);
  if (!proxy) return;
  mainLog.info('[Main] Configuring proxy');
  await Promise.all([first.setProxy(proxy), second.setProxy(proxy)]);
  mainLog.info('[Main] Proxy configured successfully');
}

let relay: Promise<string> | undefined;

/**
 * Lets this process and the agent servers find the proxy of the system, which only the platform
 * knows. Where the environment names one they read that themselves. Only once the platform is ready.
 */
export function startSystemProxyRelay(): void {
  if (proxyFromEnvironment(process.env)) return;
  const findWay = (url: string) => session.defaultSession.resolveProxy(url);
  // Tested with the way to the service alone. A lookup that fails counts as no proxy needed, so
  // that the promise does not reject.
  const isNeeded = findWay(serviceOrigin).then(
    (way) => readProxyAnswer(way) !== null,
    () => false,
  );
  relay = startProxyRelay(findWay, isNeeded);
}

/**
 * Gives undefined if the relay was not started, be it too early or because the environment names a
 * proxy.
 */
export const systemProxyRelay = async (): Promise<string | undefined> => relay;
