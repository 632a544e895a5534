/*
 * Starts a real server on a temporary folder and gives tests clients that talk to it over HTTP and
 * WebSocket. Clients differ only in the token they send: signIn and register obtain one through a
 * visitor without a token, then build a new client with it. A listener sorts incoming realtime
 * messages by type, so a test can ask for a message before or after it arrives.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import type { RealtimeMessages } from '@/api/realtime'
import { defaultAdminPassword } from '../services'
import { startServer } from '../startServer'
import type { Settings } from '../types'

interface Answer<T> {
  status: number
  headers: Headers
  body: T
}

interface Options {
  method?: string
  body?: unknown
  headers?: Record<string, string>
}

export interface TestClient {
  token: string
  /** Sends a JSON request. Errors are returned as answers, not thrown. */
  ask<T = Record<string, unknown>>(path: string, options?: Options): Promise<Answer<T>>
  fetch(path: string, init?: RequestInit): Promise<Response>
  /** Opens a realtime connection and waits for its first message. */
  listen(): Promise<Listener>
}

export interface Listener {
  connectionId: string
  send(message: Record<string, unknown>): void
  next<T extends keyof RealtimeMessages>(type: T): Promise<RealtimeMessages[T]>
  waiting(): string[]
  closed: Promise<number>
  close(): void
}

export type TestServer = Awaited<ReturnType<typeof startTestServer>>

export async function startTestServer(settings: Partial<Settings> = {}) {
  // A fresh folder for each server keeps tests apart. Port 0 lets the system pick a free port,
  // which is why the address is built from the port the server reports.
  const dataFolder = await mkdtemp(join(tmpdir(), 'sorna-server-'))
  const server = await startServer({ dataFolder, ...settings }, { port: 0, host: '127.0.0.1' })
  const url = `http://127.0.0.1:${server.port}`

  function client(token = ''): TestClient {
    const authorization: Record<string, string> = token ? { Authorization: `Bearer ${token}` } : {}
    return {
      token,
      async ask<T>(path: string, { method = 'GET', body, headers = {} }: Options = {}) {
        const answer = await fetch(`${url}/api${path}`, {
          method,
          headers: { 'Content-Type': 'application/json', ...authorization, ...headers },
          body: body === undefined ? undefined : JSON.stringify(body),
        })
        return { status: answer.status, headers: answer.headers, body: (await answer.json()) as T }
      },
      fetch: (path, init = {}) => fetch(url + path, { ...init, headers: { ...authorization, ...init.headers } }),
      listen: () => listen(`${url.replace('http', 'ws')}/ws?token=${token}`),
    }
  }

  // The default password follows the settings the server was started with. If the login is
  // refused, there is no token in the body and the result is a client without authorization.
  async function signIn(
    username = 'admin',
    password = settings.adminPassword ?? defaultAdminPassword,
  ): Promise<TestClient> {
    const { body } = await client().ask<{ token: string }>('/auth/login', {
      method: 'POST',
      body: { username, password },
    })
    return client(body.token)
  }

  async function register(username: string, password = 'secret-password'): Promise<TestClient> {
    const { body } = await client().ask<{ token: string }>('/auth/register', {
      method: 'POST',
      body: { username, password },
    })
    return client(body.token)
  }

  // Removes the folder only after the server has closed. By contrast, stop closes the server and
  // leaves the folder in place.
  async function close(): Promise<void> {
    await server.close()
    await rm(dataFolder, { recursive: true, force: true })
  }

  return {
    // A getter, so each access reads the server's current app, not the one from start time.
    get app() {
      return server.app
    },
    url,
    dataFolder,
    visitor: client,
    signIn,
    register,
    stop: server.close,
    close,
  }
}

function listen(address: string): Promise<Listener> {
  const socket = new WebSocket(address)
  const waiting: { type: string }[] = []
  const listeners: { type: string; deliver(message: never): void }[] = []
  const closed = new Promise<number>((resolve) => {
    socket.onclose = (event) => resolve(event.code)
    // Without a handler, the socket's error event would be thrown as an uncaught exception.
    socket.onerror = () => {} // closed right after
  })
  socket.onmessage = (event) => {
    const message = JSON.parse(String(event.data)) as { type: string }
    // A message goes to the longest-waiting listener of its type and to no other. Without one it
    // is queued for a later call of next.
    const index = listeners.findIndex(({ type }) => type === message.type)
    if (index !== -1) listeners.splice(index, 1)[0]?.deliver(message as never)
    else waiting.push(message)
  }
  function next<T extends keyof RealtimeMessages>(type: T): Promise<RealtimeMessages[T]> {
    // Takes the oldest queued message of this type and leaves other types in place. Otherwise the
    // promise stays pending until one arrives.
    const index = waiting.findIndex((message) => message.type === type)
    if (index !== -1) return Promise.resolve(waiting.splice(index, 1)[0] as unknown as RealtimeMessages[T])
    return new Promise((resolve) => listeners.push({ type, deliver: resolve }))
  }
  // Consumes the greeting, so it doesn't appear in waiting().
  const greeted = next('connected').then(({ connectionId = '' }) => ({
    connectionId,
    next,
    closed,
    close: () => socket.close(),
    send: (message: Record<string, unknown>) => socket.send(JSON.stringify(message)),
    waiting: () => waiting.map(({ type }) => type),
  }))
  // A close before the greeting rejects the race with its code. A later close changes nothing, as
  // the race is already settled, and closed still gives the code.
  const refused = closed.then((code) => Promise.reject(new Error(`The socket was refused: ${code}`)))
  return Promise.race([greeted, refused])
}
