// Electron loads this file before the terminal. This file quits the terminal when the process that started it sends a
// message or ends, because Windows has no signal for a quit.
const { app } = require("electron");

for (const event of ["message", "disconnect"]) process.once(event, () => app.quit());
