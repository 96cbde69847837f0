/** As names and headings begin; the rest stays as it is, for «ГКЛ». */
export function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
