/** Milliseconds. Zones may differ although they have the same offset today. */
const maxAge = 60_000
let zone = ''
let offset = Number.NaN
let readAt = Number.NEGATIVE_INFINITY

/** The device's time zone, such as "Europe/Berlin". It changes when users travel. Cached, since reading it is slow. */
export function getTimeZone(): string {
  const now = new Date()
  if (now.getTimezoneOffset() !== offset || Math.abs(now.getTime() - readAt) > maxAge) {
    zone = Intl.DateTimeFormat().resolvedOptions().timeZone
    offset = now.getTimezoneOffset()
    readAt = now.getTime()
  }
  return zone
}
