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
  /** The first call of the listener, and the one after a failure, have no event. */
  watch(kind: ServiceKind, listener: (event?: ZeroconfEvent | null) => void): Promise<unknown>
  unwatch(kind: ServiceKind): Promise<unknown>
}

/** Without the plug-in, calls reject. */
export async function openZeroconf(): Promise<Zeroconf> {
  const { registerPlugin } = await import('@capacitor/core')
  const plugin = registerPlugin<Zeroconf>('ZeroConf')
  // Not the plug-in itself: its proxy has a `then`, and would be awaited.
  return { watch: (kind, listener) => plugin.watch(kind, listener), unwatch: (kind) => plugin.unwatch(kind) }
}
