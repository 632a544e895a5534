/** `slice` for texts that people read: an emoji cut in two is left out. */
export function sliceText(text: string, start: number, end: number): string {
  return text.slice(start, end).replace(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '')
}
