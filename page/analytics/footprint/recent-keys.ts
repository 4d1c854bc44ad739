export { RecentKeys } from "../../feeds/recent-keys";
