/*
 * Checks how the server treats hostile or malformed requests: sign-in and registration from
 * foreign pages, repeated password guesses, oversized bodies and readable database files. Most
 * tests send requests to one shared server, so accounts and counted failures remain for later
 * tests and each test needs its own user names. The test of proxies starts a server with other
 * settings, and the tables for address ranges and networks call the functions directly.
 */
import { chmodSync, statSync, writeFileSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { openDatabase } from '../data/db'
import { isIpRange, networkOf } from '../network/clientOrigin'
import { startTestServer, type TestServer } from './testServer'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

const signIn = (username: string, password: string, headers: Record<string, string> = {}) =>
  server.visitor().ask('/auth/login', { method: 'POST', body: { username, password }, headers })

it('accepts the default password only from its own pages', async () => {
  const foreign: Record<string, string>[] = [
    { 'Sec-Fetch-Site': 'cross-site' },
    { 'Sec-Fetch-Site': 'same-site' },
    { Origin: 'null' },
    { Origin: 'https://elsewhere.example' },
  ]
  // The password is correct here, so the 403 depends on the headers alone.
  for (const headers of foreign) {
    expect(await signIn('admin', 'tulip586', headers)).toMatchObject({ status: 403, body: { code: 'FIRST_PASSWORD' } })
  }
  // Either sign is enough: the first origin differs from the server's address but the browser
  // reports 'same-origin', while the second has a matching origin and no such report.
  const own: Record<string, string>[] = [
    { 'Sec-Fetch-Site': 'same-origin', Origin: 'https://proxied.example' },
    { Origin: server.url },
  ]
  for (const headers of own) {
    expect((await signIn('admin', 'tulip586', headers)).status).toBe(200)
  }
})

it('distinguishes visitors only behind configured proxies', async () => {
  // Needs its own server, because the shared one is started without this setting.
  const behind = await startTestServer({ trustedProxies: ['172.18.0.0/16'] })
  for (const [way, address] of [
    ['203.0.113.7, 172.18.0.2', '203.0.113.7'],
    ['203.0.113.7, 172.19.0.2', '172.19.0.2'],
  ]) {
    const body = { username: `by-${address}`, password: 'secret-password' }
    const headers = { 'X-Forwarded-For': way as string }
    const { token } = (await behind.visitor().ask('/auth/register', { method: 'POST', body, headers })).body
    const { sessions } = (await behind.visitor(token as string).ask('/auth/sessions')).body
    expect(sessions).toMatchObject([{ ip: address }])
  }
  await behind.close()
})

// A single address or one range is right. An IPv4 prefix has at most 32 bits, so /33 fails, as do
// a second slash, a host name and an empty text.
it.each([
  ['172.18.0.2', true],
  ['10.0.0.0/8', true],
  ['fd00::/8', true],
  ['10.0.0.0/33', false],
  ['10.0.0.0/8/8', false],
  ['proxy', false],
  ['', false],
])('"%s" names a proxy: %s', (text, isRight) => expect(isIpRange(text)).toBe(isRight))

it('creates accounts for the apps, but not for foreign web pages', async () => {
  // The last case below repeats the headers of the second and adds this user agent, which alone
  // turns the 403 into a 200.
  const electron = { 'User-Agent': 'Mozilla/5.0 Chrome/130.0 Electron/33.0 Safari/537.36' }
  const cases: [number, Record<string, string>][] = [
    [403, { Origin: 'https://elsewhere.example', 'Sec-Fetch-Site': 'cross-site' }],
    [403, { Origin: 'null', 'Sec-Fetch-Site': 'cross-site' }],
    [200, { Origin: server.url, 'Sec-Fetch-Site': 'same-origin' }],
    [200, { Origin: 'https://localhost', 'Sec-Fetch-Site': 'cross-site' }],
    [200, { Origin: 'capacitor://localhost' }],
    [200, { Origin: 'null', 'Sec-Fetch-Site': 'cross-site', ...electron }],
  ]
  for (const [index, [status, headers]] of cases.entries()) {
    // Each case gets a new name, so that no refusal can come from a name already taken.
    const body = { username: `visitor${index}`, password: 'secret-password' }
    const answer = await server.visitor().ask('/auth/register', { method: 'POST', body, headers })
    expect(answer.status, JSON.stringify(headers)).toBe(status)
  }
  // Over plain HTTP, or behind a proxy that changes the host name, only the preflight request reveals foreign pages.
  const mayAsk = async (path: string, origin: string) => {
    const headers = { Origin: origin, 'Access-Control-Request-Method': 'POST' }
    const answer = await server.visitor().fetch(path, { method: 'OPTIONS', headers })
    // Browsers send the actual request only if this header permits their origin.
    return answer.headers.get('access-control-allow-origin') === origin
  }
  // %72 is an encoded "r", so both spellings lead to the same route and must get the same answer.
  for (const path of ['/api/auth/register', '/api/auth/%72egister']) {
    // This host merely begins like the permitted one; comparing only the start of the origin would
    // let it pass.
    expect(await mayAsk(path, 'https://localhost.elsewhere.example')).toBe(false)
    expect(await mayAsk(path, 'https://localhost')).toBe(true)
  }
  // The restriction concerns registration; other routes still answer foreign origins.
  expect(await mayAsk('/api/auth/login', 'https://elsewhere.example')).toBe(true)
  const proxied = { method: 'POST', body: { username: 'proxied', password: 'secret-password' } }
  const headers = { Origin: 'http://notes.example' }
  expect((await server.visitor().ask('/auth/register', { ...proxied, headers })).status).toBe(200)
})

it('stops guesses from many addresses, while the owner can still sign in from a known network', async () => {
  const gerda = await server.register('gerda')
  const from = (address: string, password: string) => signIn('gerda', password, { 'X-Forwarded-For': address })
  // Two networks become known in different ways: home by a successful sign-in, the office merely
  // by a request with an existing session.
  const home = '2001:db8:1:2::7'
  expect((await from(home, 'secret-password')).status).toBe(200)
  const office = { 'X-Forwarded-For': '198.51.100.9' }
  expect((await gerda.ask('/me', { headers: office })).status).toBe(200)
  // Each guess comes from a new address, so a limit per address would never be reached. Afterwards
  // even the correct password gets 429 from an unknown network.
  for (let guess = 0; guess < 50; guess += 1) expect((await from(`10.0.0.${guess}`, 'wrong')).status).toBe(403)
  expect((await from('10.0.1.1', 'secret-password')).status).toBe(429)
  // The first address differs from `home` only after the first 64 bits, so it belongs to the same
  // known network.
  for (const known of ['2001:db8:1:2::8', '198.51.100.9']) {
    expect((await from(known, 'secret-password')).status).toBe(200)
  }
  // Checks fifty real password hashes, which takes a while on a busy machine.
})

// IPv6 addresses are reduced to their first four groups, in lower case and without leading zeros,
// so 2001:db8::1 becomes 2001:db8:0:0::/64. A zone such as %eth0 is dropped. IPv4 addresses stay
// whole, also when written as IPv6.
it.each([
  ['2001:db8::1', '2001:db8:0:0::/64'],
  ['2001:0DB8:0:0:ffff::', '2001:db8:0:0::/64'],
  ['fe80::1%eth0', 'fe80:0:0:0::/64'],
  ['::ffff:10.0.0.1', '10.0.0.1'],
  ['10.0.0.1', '10.0.0.1'],
])('%s counts as %s', (address, network) => expect(networkOf(address)).toBe(network))

it('rejects compressed requests that would exceed the memory', async () => {
  const someone = await server.register('mallory')
  // The first body has about 9 MB, but would become three million objects. The second has only 100
  // KB, but nests 100,000 lists; it is never closed, yet 413 is expected rather than a complaint
  // about its syntax.
  for (const body of [`{"a":[${'{},'.repeat(3_000_000)}1]}`, `{"a":${'['.repeat(100_000)}`]) {
    const headers = { 'Content-Type': 'application/json' }
    expect((await someone.fetch('/api/notes', { method: 'POST', headers, body })).status).toBe(413)
  }
})

it('rejects invalid notes, and handles thousands of tags', async () => {
  const admin = await server.signIn()
  const [notebook] = (await admin.ask<Notebook[]>('/notebooks')).body
  const note = (await admin.ask('/notes', { method: 'POST', body: { notebookId: notebook?.id, title: 'a' } })).body
  // All three are valid JSON, but not records with fields.
  for (const body of [['a'], 'a', 7]) {
    expect((await admin.ask(`/notes/${note.id}`, { method: 'PUT', body })).status).toBe(400)
    expect((await admin.ask('/notes', { method: 'POST', body })).status).toBe(400)
  }
  // Unknown tags must lead to an empty list, neither to an error nor to all notes.
  const tags = Array.from({ length: 3000 }, (_, index) => index).join()
  expect(await admin.ask(`/notes?tagIds=${tags}`)).toMatchObject({ status: 200, body: [] })
})

it('prevents content type sniffing in all answers', async () => {
  for (const path of ['/', '/api/health', '/api/nothing', '/assets/nothing.js']) {
    expect((await server.visitor().fetch(path)).headers.get('X-Content-Type-Options')).toBe('nosniff')
  }
})

it('protects the database from other system users, also in existing folders', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-server-'))
  const path = join(folder, 'sorna-note.db')
  // The file exists beforehand and is readable by everyone, so opening has to tighten its mode,
  // not just create new files with a strict one.
  writeFileSync(path, '')
  chmodSync(path, 0o644)
  const db = openDatabase(folder)
  // The mask keeps the bits of group and others: 0o644 would leave 0o044, while 0o600 leaves 0.
  // This has to happen before closing, since SQLite usually removes the two additional files then.
  for (const file of [path, `${path}-wal`, `${path}-shm`]) expect(statSync(file).mode & 0o077).toBe(0)
  db.close()
})
