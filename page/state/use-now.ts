export { useNow } from "./when";
