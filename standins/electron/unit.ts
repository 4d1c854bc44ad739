/**
 * Replaces the module `electron` in unit tests, with just enough for other modules to load. Tests replace what they
 * need.
 */
export const app = {
  isPackaged: false,
  getVersion: () => "1.0.0",
  // The path of a file instead of a folder. Nothing can be written below a file, so tests leave no log behind.
  getPath: () => process.execPath,
  getAppPath: () => "",
};
export const contextBridge = { exposeInMainWorld: () => {} };
export const ipcRenderer = { invoke: async () => undefined, on: () => {}, removeListener: () => {} };
