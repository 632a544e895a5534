import type { EventEmitter } from 'node:events'
import { hostname } from 'node:os'
import { Bonjour, type Service } from 'bonjour-service'
import packageInfo from '../../package.json' with { type: 'json' }

interface AnnouncedServer {
  /** What the server listens on: one address, or "0.0.0.0" or "::" for all. */
  host: string
  port: number
  title: string
}

/** Limit of DNS labels, in bytes. */
const maxNameLength = 63
/** Bytes of the title in the TXT record. */
const maxTextLength = 200
const withdrawTimeout = 500

/** Announces the server in the local network (mDNS). Failures are only logged. Returns a function that withdraws it. */
export function announceServer({ host, port, title }: AnnouncedServer): () => Promise<void> {
  let hasLogged = false
  function logFailure(error: unknown): void {
    if (!hasLogged) console.warn('Clients in the local network need the address of this server:', String(error))
    hasLogged = true
  }
  try {
    const network = new Bonjour({}, logFailure)
    // The package doesn't handle socket errors, which would end the process.
    const { mdns } = (network as unknown as { server: { mdns: EventEmitter } }).server
    mdns.on('error', logFailure)
    const service = network.publish({
      name: instanceName(title, port),
      type: 'sorna-note',
      port,
      host: `${hostname().replace(/\.local$/i, '')}.local`,
      txt: { v: packageInfo.version, name: cutToBytes(title, maxTextLength) },
      disableIPv6: host !== '::',
    })
    if (host !== '0.0.0.0' && host !== '::') announceOneAddress(host, service)
    return () => withdraw(network)
  } catch (error) {
    logFailure(error)
    return async () => {}
  }
}

/** Announces the one address that the server listens on, instead of all addresses of this machine. */
function announceOneAddress(address: string, service: Service): void {
  const records = service.records.bind(service)
  const record = {
    name: service.host,
    type: address.includes(':') ? 'AAAA' : 'A',
    ttl: 120,
    data: address,
  } as const
  service.records = () => [...records().filter(({ type }) => type !== 'A' && type !== 'AAAA'), record]
}

function withdraw(network: Bonjour): Promise<void> {
  return new Promise((done) => {
    setTimeout(done, withdrawTimeout).unref()
    network.unpublishAll(() => network.destroy(done))
  })
}

/** Names must be unique in the network, so the machine and an unusual port are part of them. */
export function instanceName(title: string, port: number, machine = hostname()): string {
  const suffix = ` (${machine.slice(0, 30)}${port === 3001 ? '' : `:${port}`})`
  return cutToBytes(title, maxNameLength - Buffer.byteLength(suffix)) + suffix
}

function cutToBytes(text: string, bytes: number): string {
  // The last character may have been cut in two.
  return Buffer.from(text)
    .subarray(0, bytes)
    .toString()
    .replace(/\uFFFD$/, '')
    .trim()
}
