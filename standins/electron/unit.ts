/** What `electron` resolves to in unit tests: enough for a module to load. Tests hand their own parts in. */
export const app = {
  isPackaged: false,
  getVersion: () => "1.0.0",
  // Below a file nothing can be written, so no test leaves a log behind.
  getPath: () => process.execPath,
  getAppPath: () => "",
};
export const contextBridge = { exposeInMainWorld: () => {} };
export const ipcRenderer = { invoke: async () => undefined, on: () => {}, removeListener: () => {} };
