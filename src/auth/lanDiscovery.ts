import { bracketIpv6Host, parseServerUrl, type ServerUrlParts } from '@/api/serverAddress'
import { createListeners } from '@/lib/listeners'
import { type DesktopDiscovery, getDesktopDiscovery, type LanServerRecord } from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { openZeroconf, type Zeroconf, type ZeroconfEvent } from '@/platform/zeroconf'

/** Servers announce themselves in the local network. A shell hears them; a browser can't. */
interface LanDiscoverySource {
  isAvailable(): boolean
  start(): Promise<DiscoveryStart>
  stop(): Promise<void>
  /** The listener receives the whole list after every change. Gives the way to stop. */
  onUpdate(listener: (servers: LanServerRecord[]) => void): () => void
}

interface DiscoveryStart {
  ok: boolean
  available: boolean
}

const service = { type: '_sorna-note._tcp.', domain: 'local.' }
const started: DiscoveryStart = { ok: true, available: true }
const notStarted: DiscoveryStart = { ok: false, available: false }

let source: LanDiscoverySource | undefined

export function getLanDiscoverySource(): LanDiscoverySource {
  source ??= createSource()
  return source
}

function createSource(): LanDiscoverySource {
  const discovery = getDesktopDiscovery()
  if (discovery) return new DesktopLanDiscovery(discovery)
  return isNativeApp() ? new ZeroconfLanDiscovery() : new NullLanDiscovery()
}

/** Starts and stops follow one another, however quickly a screen comes and goes. */
class Turns {
  private last: Promise<unknown> = Promise.resolve()

  take<T>(work: () => Promise<T>): Promise<T> {
    const done = this.last.then(work, work)
    this.last = done
    return done
  }
}

class NullLanDiscovery implements LanDiscoverySource {
  isAvailable = () => false
  start = async () => notStarted
  stop = async () => {}
  onUpdate(listener: (servers: LanServerRecord[]) => void) {
    listener([])
    return () => {}
  }
}

class DesktopLanDiscovery implements LanDiscoverySource {
  private readonly turns = new Turns()

  constructor(private readonly discovery: DesktopDiscovery) {}

  isAvailable = () => true

  start = () => this.turns.take(() => this.discovery.start()).catch(() => notStarted)

  async stop() {
    // One that can't be ended ends with the page.
    await this.turns.take(() => this.discovery.stop()).catch(() => {})
  }

  onUpdate = (listener: (servers: LanServerRecord[]) => void) => this.discovery.onUpdate(listener)
}

export class ZeroconfLanDiscovery implements LanDiscoverySource {
  private plugin: Zeroconf | undefined
  private readonly records = new Map<string, LanServerRecord>()
  private readonly listeners = createListeners<[servers: LanServerRecord[]]>()
  private readonly turns = new Turns()
  private isStarted = false

  constructor(private readonly open = openZeroconf) {}

  isAvailable = isNativeApp

  async start(): Promise<DiscoveryStart> {
    if (!this.isAvailable()) return notStarted
    return this.turns.take(async () => (this.isStarted ? started : this.watch()))
  }

  private async watch(): Promise<DiscoveryStart> {
    try {
      this.plugin ??= await this.open()
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf plugin load failed:', error)
      return notStarted
    }
    try {
      await this.plugin.watch(service, (event) => this.hear(event))
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf watch failed:', error)
      return notStarted
    }
    this.isStarted = true
    this.tell()
    return started
  }

  stop = (): Promise<void> => this.turns.take(() => this.unwatch())

  private async unwatch(): Promise<void> {
    if (!this.isStarted) {
      this.records.clear()
      return
    }
    this.isStarted = false
    try {
      await this.plugin?.unwatch(service)
    } catch (error) {
      console.warn('[lanDiscovery] zeroconf stop failed:', error)
    }
    this.records.clear()
    this.tell()
  }

  onUpdate(listener: (servers: LanServerRecord[]) => void): () => void {
    const leave = this.listeners.add(listener)
    listener(this.list())
    return () => {
      leave()
      if (this.listeners.size === 0) void this.stop()
    }
  }

  private hear(event: ZeroconfEvent | null | undefined): void {
    const found = event?.service
    const name = found?.name || found?.fullName
    if (!found || !name) return
    if (event.action === 'removed') {
      if (this.records.delete(name)) this.tell()
      return
    }
    this.records.set(name, withKnownAddresses(recordOf(name, found), this.records.get(name)))
    this.tell()
  }

  private tell(): void {
    this.listeners.tell(this.list())
  }

  private list(): LanServerRecord[] {
    return [...this.records.values()].sort((one, other) => other.lastSeen - one.lastSeen)
  }
}

function recordOf(name: string, found: NonNullable<ZeroconfEvent['service']>): LanServerRecord {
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

/** A service is told again and again, not always with its addresses. */
function withKnownAddresses(record: LanServerRecord, known?: LanServerRecord): LanServerRecord {
  if (record.addresses.length > 0 || !known?.addresses.length) return record
  return { ...record, addresses: known.addresses, ipv4: known.ipv4, host: record.host || known.host }
}

const isIpv4 = (address: string) => /^\d+\.\d+\.\d+\.\d+$/.test(address)

function orderLanAddresses(addresses: readonly string[] = []): string[] {
  const rank = (address: string) => (isIpv4(address) ? 0 : address.includes(':') ? 1 : 2)
  return [...addresses].sort((one, other) => rank(one) - rank(other))
}

const firstIpv4Address = (addresses: readonly string[]) => addresses.find(isIpv4) ?? ''

export function lanServerHost({ ipv4, host, addresses }: LanServerRecord): string {
  return ipv4 || host.replace(/\.local\.?$/i, '') || addresses[0] || ''
}

export function lanServerToParts(server: LanServerRecord): ServerUrlParts {
  const scheme = server.txt.https === '1' ? 'https' : 'http'
  return parseServerUrl(`${scheme}://${bracketIpv6Host(lanServerHost(server))}:${server.port}`)
}
