/*
 * Tests discovery with a fake plug-in that hands its listener to the test, so that `notify` can
 * play announcements from the network. `calls` records the order of watching and unwatching, and
 * the stubbed `Capacitor` global makes the code act as in a native app. The last test needs no
 * plug-in and only turns found servers into addresses.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LanServerRecord } from '@/platform/desktopBridge'
import type { Zeroconf, ZeroconfEvent } from '@/platform/zeroconf'
import { createZeroconfSource, lanServerToParts } from './lanDiscovery'
import { formatServerInput } from './serverCheck'

let notify: (event?: ZeroconfEvent | null) => void
const calls: string[] = []
const plugin: Zeroconf = {
  async watch(_, listener) {
    calls.push('watch')
    notify = listener
    // An event without a service has to be ignored.
    listener(null)
  },
  async unwatch() {
    calls.push('unwatch')
  },
}

let list: LanServerRecord[]
const addresses = () => list.map((server) => formatServerInput(lanServerToParts(server)))

beforeEach(() => {
  calls.length = 0
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true })
})
afterEach(() => vi.unstubAllGlobals())

it('reports added, changed and removed servers', async () => {
  const source = createZeroconfSource(async () => plugin)
  source.onUpdate((servers) => {
    list = servers
  })
  expect(await source.start()).toEqual({ ok: true, available: true })
  const home = {
    name: 'home',
    hostname: 'nas.local.',
    port: 3001,
    ipv4Addresses: ['10.0.0.2'],
    ipv6Addresses: ['fd00::2'],
  }
  notify({ action: 'resolved', service: home })
  expect(list[0]?.addresses).toEqual(['10.0.0.2', 'fd00::2'])
  // Announced again without addresses. The known ones must survive, and the IPv4 address is the
  // one shown.
  notify({ action: 'added', service: { name: 'home', port: 3001 } })
  expect(addresses()).toEqual(['10.0.0.2:3001'])
  notify({ action: 'removed', service: { name: 'home' } })
  expect(list).toEqual([])
})

it('ends in the last requested state when a component mounts and unmounts quickly', async () => {
  const source = createZeroconfSource(async () => plugin)
  const stopListening = source.onUpdate(() => {})
  // Not awaited, so that the stops queue up behind a start that is still running. Removing the
  // only listener already stops discovery, and the explicit `stop` then finds nothing to do, which
  // is why `unwatch` appears only once before the second `watch`.
  void source.start()
  stopListening()
  void source.stop()
  await source.start()
  expect(calls).toEqual(['watch', 'unwatch', 'watch'])
  await source.stop()
  expect(calls.at(-1)).toBe('unwatch')
})

it('is unavailable on a phone without the plug-in', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // The plug-in loads, but its call is rejected.
  const lacking = { ...plugin, watch: () => Promise.reject(new Error('not implemented')) }
  expect(await createZeroconfSource(async () => lacking).start()).toEqual({ ok: false, available: false })
})

it.each([
  [{ host: 'nas.local.', txt: { https: '1' } }, 'https', 'nas:3001'],
  [{ addresses: ['fd00::2'] }, 'http', '[fd00::2]:3001'],
] as const)('makes an address of %o', (known, protocol, shown) => {
  // Each row overrides only some fields. `nas.local.` loses its ending, and an IPv6 address gets
  // brackets before the port.
  const nobody = { name: 'n', host: '', port: 3001, addresses: [], ipv4: '', txt: {}, lastSeen: 0 }
  const parts = lanServerToParts({ ...nobody, ...known } as LanServerRecord)
  expect([parts.protocol, formatServerInput(parts)]).toEqual([protocol, shown])
})
