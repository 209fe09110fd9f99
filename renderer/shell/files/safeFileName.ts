/** Characters that a file system refuses or takes for a path. */
const UNSAFE = /[\p{Cc}<>:"/\\|?*]/gu;

export const safeFileName = (name: string): string => name.replace(UNSAFE, '_');
