import type { EventEmitter } from 'node:events'
import { hostname } from 'node:os'
import { Bonjour, type Service } from 'bonjour-service'
import packageInfo from '../../package.json' with { type: 'json' }

interface Place {
  /** What the server listens on: one address, or "0.0.0.0" or "::" for all. */
  host: string
  port: number
  title: string
}

/** Limit of DNS labels, in bytes. */
const maxNameLength = 63
/** Bytes of the title in the TXT record. */
const maxTextLength = 200
const farewellTimeout = 500

/**
 * Announces the server by multicast DNS, so that clients in the local network find it. A failure is only logged. Returns the
 * function that withdraws the announcement.
 */
export function announceServer({ host, port, title }: Place): () => Promise<void> {
  let isKnown = false
  function giveUp(error: unknown): void {
    if (!isKnown) console.warn('Clients in the local network need the address of this server:', String(error))
    isKnown = true
  }
  try {
    const network = new Bonjour({}, giveUp)
    // The package doesn't handle socket errors, which would end the process.
    const { mdns } = (network as unknown as { server: { mdns: EventEmitter } }).server
    mdns.on('error', giveUp)
    const service = network.publish({
      name: instanceName(title, port),
      type: 'sorna-note',
      port,
      host: `${hostname().replace(/\.local$/i, '')}.local`,
      txt: { v: packageInfo.version, name: cutToBytes(title, maxTextLength) },
      disableIPv6: host !== '::',
    })
    if (host !== '0.0.0.0' && host !== '::') announceOnly(host, service)
    return () => takeBack(network)
  } catch (error) {
    giveUp(error)
    return async () => {}
  }
}

/** Announces the one address that the server listens on, instead of all addresses of this machine. */
function announceOnly(address: string, service: Service): void {
  const records = service.records.bind(service)
  const own = { name: service.host, type: address.includes(':') ? 'AAAA' : 'A', ttl: 120, data: address } as const
  service.records = () => [...records().filter(({ type }) => type !== 'A' && type !== 'AAAA'), own]
}

function takeBack(network: Bonjour): Promise<void> {
  return new Promise((done) => {
    setTimeout(done, farewellTimeout).unref()
    network.unpublishAll(() => network.destroy(done))
  })
}

/** Names must be unique in the network, so the machine and an unusual port are part of them. */
export function instanceName(title: string, port: number, machine = hostname()): string {
  const place = ` (${machine.slice(0, 30)}${port === 3001 ? '' : `:${port}`})`
  return cutToBytes(title, maxNameLength - Buffer.byteLength(place)) + place
}

function cutToBytes(text: string, bytes: number): string {
  // The last character may have been cut in two.
  return Buffer.from(text)
    .subarray(0, bytes)
    .toString()
    .replace(/\uFFFD$/, '')
    .trim()
}
