/** A note's id made by the client, so that a queued create and the later server record share it. */
export function newClientId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const digits = (count: number) =>
    Array.from({ length: count }, () => Math.floor(Math.random() * 16).toString(16)).join('')
  return `${Date.now().toString(16)}-${digits(8)}-4${digits(3)}-${digits(4)}-${digits(12)}`
}
