/** Phones and tablets by their own word: there, dragging scrolls. */
export const isMobileAgent = () => typeof navigator !== 'undefined' && /Mobi|Android/i.test(navigator.userAgent)
