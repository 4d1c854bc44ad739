// Electron loads this before the terminal: whoever started it asks over this line for a quit, as Windows has no signal
// for that. A line that breaks counts as well.
const { app } = require("electron");

for (const event of ["message", "disconnect"]) process.once(event, () => app.quit());
