/**
 * Where things lie in the folder `bin` that comes with the application. The build fills it, the
 * core starts the agent from it and installs browsers with it, and the agent drives them.
 */
export function toolsLayout(platform: string) {
  return {
    runtime: `orvane-node/${platform === 'win32' ? 'node.exe' : 'node'}`,
    /** The agent's own program, which `agentLauncher` starts. */
    agent: 'orvane-tools/agent/nimbrel.mjs',
    agentLauncher: platform === 'win32' ? 'OrvaneService.exe' : 'nimbrel',
    /** What no bundle can hold: the agent finds these packages above its own folder. */
    packages: 'orvane-tools/node_modules',
    playwright: 'orvane-tools/node_modules/playwright-core/cli.js',
    /** What that Playwright offers as tools, so that a chat can list them without starting it. */
    browserTools: 'orvane-tools/browser-tools.json',
    /** What writes new Office files. */
    officeFiles: 'orvane-tools/office-files.mjs',
  };
}
