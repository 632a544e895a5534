/** Phones and tablets by their user agent. Dragging scrolls there. */
export const isMobileAgent = () => typeof navigator !== 'undefined' && /Mobi|Android/i.test(navigator.userAgent)
