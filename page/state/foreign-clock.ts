export { ForeignClock, serverClock, worldTime } from "./when";
