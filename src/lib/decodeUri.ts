/** Decodes a part of a URL. Text that isn't encoded correctly, such as "100%", is returned as it is. */
export function decodeUri(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
