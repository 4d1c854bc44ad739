/** Native menus take a single "&" for the mark of an access key. */
export function plainLabel(text: string): string {
  return text.replaceAll("&", "&&");
}
