/*
 * Sends 12 MB uploads to a running test server that can't store them, then asks for a small page
 * through the same agent. Each case passes only if the refusal arrives with the expected status
 * and the next request is still answered.
 */
import { rmSync } from 'node:fs'
import { Agent, type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.signIn()
  // Uploads fail as on a full disk.
  rmSync(join(server.dataFolder, 'files/incoming'), { recursive: true })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterAll(() => server.close())

const file = Buffer.alloc(12 * 2 ** 20, 'x')
const form = Buffer.concat([
  Buffer.from('--end\r\nContent-Disposition: form-data; name="file"; filename="a.zip"\r\n\r\n'),
  file,
  Buffer.from('\r\n--end--\r\n'),
])

it.each([
  ['/files/upload', form, 500],
  ['/diary/attachments', form, 500],
  ['/export/download-jobs', file, 500],
  ['/nowhere', form, 404],
])('%s refuses an upload, and its connection can be reused', async (path, body, status) => {
  // With a single socket, the second request has to wait for the first one's connection to be
  // released, so a connection that stays blocked by an unread upload fails the test.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  async function ask(to: string, sent?: Buffer): Promise<number | undefined> {
    const type = sent === form ? 'multipart/form-data; boundary=end' : 'application/zip'
    const headers = { Authorization: `Bearer ${ann.token}`, ...(sent && { 'Content-Type': type }) }
    const answer = await new Promise<IncomingMessage>((resolve, reject) => {
      const asked = request(`${server.url}/api${to}`, { agent, headers, method: sent ? 'POST' : 'GET' }, resolve)
      asked.on('error', reject).end(sent)
    })
    // Node returns a socket to the agent only after the answer was read to its end.
    await text(answer)
    return answer.statusCode
  }
  expect(await ask(path, body)).toBe(status)
  expect(await ask('/me')).toBe(200)
  agent.destroy()
})
