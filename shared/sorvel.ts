/** The service's main site. Whoever builds the application for users puts the real one here. */
export const SORVEL_SITE = 'https://sorvel.invalid';
/** Where the older tools of the main site are served. */
export const SORVEL_API_ORIGIN = 'https://api.sorvel.invalid';

/** Why there can be no connection on another system, or where nothing can be kept secret. */
export const sorvelStorageMessage = '需要 Windows 系统密钥保护，未保存任何密钥';

/** The secret of the connection's pipe, in the agent's configuration. */
export const SORVEL_SECRET_KEY = 'ORVANE_SORVEL_BRIDGE';

/** Where a connection serves its tools. `digest` is the SHA-256 of its secret in hexadecimal. */
export function sorvelPipePath(digest: string, platform: string): string {
  const name = `orvane-vq-${digest}`;
  // Linux has names without a file for its sockets, which a crash leaves free like those of pipes.
  return platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`;
}
