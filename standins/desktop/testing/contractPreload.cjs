/**
 * Gives the page a `bridge` object whose functions pass calls on to Electron's IPC and file
 * helpers, beside two fixed values and a function that throws on purpose.
 */
const { contextBridge, ipcRenderer, webUtils } = require('electron');

contextBridge.exposeInMainWorld('bridge', {
  values: { argv: process.argv.slice(-1), platform: process.platform },
  invoke: (...args) => ipcRenderer.invoke(...args),
  send: (...args) => ipcRenderer.send(...args),
  sendSync: (...args) => ipcRenderer.sendSync(...args),
  on: (channel, callback) => {
    // The wrapper drops the event object. It must be kept, since `off` removes a listener only by
    // the same function.
    const listener = (_event, ...args) => callback(...args);
    ipcRenderer.on(channel, listener);
    return () => ipcRenderer.off(channel, listener);
  },
  fail: () => {
    throw new TypeError('Refused by the preload');
  },
  getPathForFile: (file) => webUtils.getPathForFile(file),
  getPathsForFiles: (files) => files.map((file) => webUtils.getPathForFile(file)),
});
