/** Phones and tablets by their own word: there, dragging scrolls. */
export function isMobileAgent(): boolean {
  return typeof navigator !== 'undefined' && /Mobi|Android/i.test(navigator.userAgent)
}
