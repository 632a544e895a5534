/** One service of the local network, as the phone tells it. */
export interface ZeroconfEvent {
  action: 'added' | 'resolved' | 'removed'
  service?: {
    name?: string
    fullName?: string
    hostname?: string
    port?: number
    ipv4Addresses?: string[]
    ipv6Addresses?: string[]
    txtRecord?: Record<string, string>
  }
}

interface ServiceKind {
  /** "_name._tcp." */
  type: string
  domain: string
}

export interface Zeroconf {
  /** The listener's first call, and the one after a failure, come without an event. */
  watch(kind: ServiceKind, listener: (event?: ZeroconfEvent | null) => void): Promise<unknown>
  unwatch(kind: ServiceKind): Promise<unknown>
}

/** In an app without the plug-in, its calls fail. */
export async function openZeroconf(): Promise<Zeroconf> {
  const { registerPlugin } = await import('@capacitor/core')
  const plugin = registerPlugin<Zeroconf>('ZeroConf')
  // Not the plug-in itself: a promise would take it for another promise.
  return { watch: (kind, listener) => plugin.watch(kind, listener), unwatch: (kind) => plugin.unwatch(kind) }
}
