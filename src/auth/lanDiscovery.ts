/*
 * Finds note servers in the local network through the desktop bridge or a zeroconf plug-in, behind
 * one interface. In a native app, plug-in events fill a map of records by name, and after a change
 * the listeners receive the sorted list. Starts and stops go through a queue, so the last request
 * decides the final state. The functions at the end choose the best host of a record and build its
 * address from it.
 */
import { bracketIpv6Host, parseServerUrl, type ServerUrlParts } from '@/api/serverAddress'
import { createListeners } from '@/lib/listeners'
import { type DesktopDiscovery, getDesktopDiscovery, type LanServerRecord } from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { openZeroconf, type Zeroconf, type ZeroconfEvent } from '@/platform/zeroconf'

/** Discovers servers in the local network. Only available in shells. */
interface LanDiscoverySource {
  isAvailable(): boolean
  start(): Promise<DiscoveryStart>
  stop(): Promise<void>
  /** The listener receives the whole list after every change. Returns the function that removes it. */
  onUpdate(listener: (servers: LanServerRecord[]) => void): () => void
}

/**
 * Both constants below set the two fields alike, so a plug-in that fails to load or to watch also
 * counts as unavailable.
 */
interface DiscoveryStart {
  ok: boolean
  available: boolean
}

const service = { type: '_sorna-note._tcp.', domain: 'local.' }
const started: DiscoveryStart = { ok: true, available: true }
const notStarted: DiscoveryStart = { ok: false, available: false }
let source: LanDiscoverySource | null = null

/**
 * Creates the source on the first call and shares it afterwards, so that its callers use the same
 * queue and the same list.
 */
export function getLanDiscoverySource(): LanDiscoverySource {
  source ??= createSource()
  return source
}

function createSource(): LanDiscoverySource {
  const discovery = getDesktopDiscovery()
  if (discovery) return createDesktopSource(discovery)
  return isNativeApp() ? createZeroconfSource() : unavailableSource
}

const unavailableSource: LanDiscoverySource = {
  isAvailable: () => false,
  start: async () => notStarted,
  stop: async () => {},
  onUpdate(listener) {
    // Answers at once with an empty list, as there will be no later update.
    listener([])
    return () => {}
  },
}

function createDesktopSource(discovery: DesktopDiscovery): LanDiscoverySource {
  const runSerially = createSerialQueue()
  return {
    isAvailable: () => true,
    // The error is caught outside the queue, and the caller gets a plain answer instead of a
    // rejection.
    start: () => runSerially(() => discovery.start()).catch(() => notStarted),
    async stop() {
      // If this fails, discovery ends with the page.
      await runSerially(() => discovery.stop()).catch(() => {})
    },
    onUpdate: (listener) => discovery.onUpdate(listener),
  }
}

/** Runs starts and stops one by one, even if a component mounts and unmounts quickly. */
function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return function runSerially<T>(work: () => Promise<T>): Promise<T> {
    // `work` is passed for both outcomes, so a failed step doesn't block the ones after it. The
    // caller still gets the failure through `result`.
    const result = last.then(work, work)
    last = result
    return result
  }
}

export function createZeroconfSource(open = openZeroconf): LanDiscoverySource {
  let plugin: Zeroconf | undefined
  let isStarted = false
  const records = new Map<string, LanServerRecord>()
  const listeners = createListeners<[servers: LanServerRecord[]]>()
  const runSerially = createSerialQueue()

  async function watch(): Promise<DiscoveryStart> {
    try {
      // Stays undefined if loading fails, so the next start tries again.
      plugin ??= await open()
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf plugin load failed:', error)
      return notStarted
    }
    try {
      await plugin.watch(service, onEvent)
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf watch failed:', error)
      return notStarted
    }
    // Set only after `watch` succeeded. Events that arrive earlier are recorded anyway, and the
    // call below reports the list even if it is empty.
    isStarted = true
    notify()
    return started
  }

  async function unwatch(): Promise<void> {
    // A failed `watch` may have left records behind.
    if (!isStarted) {
      records.clear()
      return
    }
    // Set before the call, so that discovery counts as stopped even if the plug-in fails, and the
    // next start watches again.
    isStarted = false
    try {
      await plugin?.unwatch(service)
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf stop failed:', error)
    }
    records.clear()
    notify()
  }

  function onEvent(event: ZeroconfEvent | null | undefined): void {
    const found = event?.service
    // The name is the key of the record, so an event without one can't be assigned to a server and
    // is dropped.
    const name = found?.name || found?.fullName
    if (!found || !name) return
    if (event.action === 'removed') {
      // `delete` returns false for an unknown name, and then nothing has changed for the
      // listeners.
      if (records.delete(name)) notify()
      return
    }
    // Replaces the record of the same name, so a repeated announcement adds no duplicate but
    // renews `lastSeen`.
    records.set(name, withKnownAddresses(toServerRecord(name, found), records.get(name)))
    notify()
  }

  function notify(): void {
    listeners.notify(getSortedServers())
  }

  function getSortedServers(): LanServerRecord[] {
    // The server heard from most recently comes first.
    return [...records.values()].sort((a, b) => b.lastSeen - a.lastSeen)
  }

  const stop = () => runSerially(unwatch)

  return {
    isAvailable: isNativeApp,
    async start() {
      if (!isNativeApp()) return notStarted
      // Checks `isStarted` inside the queue, after earlier stops have run. Checked outside, a
      // start right after a stop would see true and leave discovery off.
      return runSerially(async () => (isStarted ? started : watch()))
    },
    stop,
    onUpdate(listener) {
      const removeListener = listeners.add(listener)
      listener(getSortedServers())
      return () => {
        removeListener()
        // Nobody is left to receive updates. `unwatch` handles its own errors, so the promise
        // needs no handler.
        if (listeners.size === 0) void stop()
      }
    },
  }
}

function toServerRecord(name: string, found: NonNullable<ZeroconfEvent['service']>): LanServerRecord {
  const addresses = orderLanAddresses([...(found.ipv4Addresses ?? []), ...(found.ipv6Addresses ?? [])])
  return {
    name,
    host: (found.hostname ?? '').replace(/\.$/, ''),
    port: Number(found.port) || 0,
    addresses,
    ipv4: firstIpv4Address(addresses),
    txt: found.txtRecord ?? {},
    lastSeen: Date.now(),
  }
}

/** Repeated announcements of a service may lack its addresses: keeps the known ones. */
function withKnownAddresses(record: LanServerRecord, known?: LanServerRecord): LanServerRecord {
  // Addresses in the new record win, even if there are fewer than before. Only a record without
  // any borrows the old ones, while its port, `txt` and time stay new.
  if (record.addresses.length > 0 || !known?.addresses.length) return record
  return { ...record, addresses: known.addresses, ipv4: known.ipv4, host: record.host || known.host }
}

function orderLanAddresses(addresses: readonly string[] = []): string[] {
  const rank = (address: string) => (isIpv4(address) ? 0 : address.includes(':') ? 1 : 2)
  return [...addresses].sort((a, b) => rank(a) - rank(b))
}

const isIpv4 = (address: string) => /^\d+\.\d+\.\d+\.\d+$/.test(address)

const firstIpv4Address = (addresses: readonly string[]) => addresses.find(isIpv4) ?? ''

/**
 * Prefers the IPv4 address, which needs no name lookup. Next comes the host name without its
 * `.local` ending, then the first address, and an empty string if nothing is known.
 */
export function lanServerHost({ ipv4, host, addresses }: LanServerRecord): string {
  return ipv4 || host.replace(/\.local\.?$/i, '') || addresses[0] || ''
}

export function lanServerToParts(server: LanServerRecord): ServerUrlParts {
  const scheme = server.txt.https === '1' ? 'https' : 'http'
  return parseServerUrl(`${scheme}://${bracketIpv6Host(lanServerHost(server))}:${server.port}`)
}
