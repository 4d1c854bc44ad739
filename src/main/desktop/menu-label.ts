/** Doubles each "&", because native menus use a single "&" to mark an access key. */
export function plainLabel(text: string): string {
  return text.replaceAll("&", "&&");
}
