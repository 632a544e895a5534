import { type ClientRequest, createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * A fault for the next requests to an address. `lose`: the server processes the request, but the response is lost.
 * `hold`: the response is delayed by seconds. `cut`: the connection breaks during the request.
 */
export interface Fault {
  kind: 'lose' | 'hold' | 'cut'
  address: RegExp
  times: number
  seconds?: number
}

/** A proxy between browser and server. Applies each fault `times` times, and forwards all other requests. */
export async function openBadProxy(serverUrl: string) {
  const target = Number(new URL(serverUrl).port)
  const faults: Fault[] = []

  function faultFor({ method, url = '' }: IncomingMessage): Fault | undefined {
    const fault = faults.find(({ address, times }) => times > 0 && method === 'POST' && address.test(url))
    if (fault) fault.times -= 1
    return fault
  }

  function pass(asked: IncomingMessage, answer: ServerResponse): void {
    const fault = faultFor(asked)
    if (fault?.kind === 'cut') {
      asked.once('data', () => asked.socket.destroy())
      return
    }
    const { method, url, headers } = asked
    const passed: ClientRequest = request({ port: target, method, path: url, headers }, async (told) => {
      if (fault?.kind === 'lose') {
        told.resume().once('end', () => asked.socket.destroy())
        return
      }
      if (fault?.kind === 'hold') await sleep((fault.seconds ?? 0) * 1000)
      answer.writeHead(told.statusCode ?? 502, told.headers)
      told.pipe(answer)
    })
    passed.on('error', () => asked.socket.destroy())
    // The server continues to process a request after the client has disconnected.
    asked.on('error', () => {})
    asked.pipe(passed)
  }

  const proxy = createServer(pass)
  const sockets = new Set<Socket>()
  proxy.on('connection', (socket: Socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  })
  proxy.on('upgrade', ({ url, rawHeaders }: IncomingMessage, socket: Socket, head: Buffer) => {
    const there = connect(target, '127.0.0.1', () => {
      const lines = rawHeaders.flatMap((name, index) => (index % 2 ? [] : `${name}: ${rawHeaders[index + 1]}`))
      there.write(`GET ${url} HTTP/1.1\r\n${lines.join('\r\n')}\r\n\r\n`)
      there.write(head)
      there.pipe(socket).pipe(there)
    })
    for (const end of [there, socket]) {
      end.on('error', () => {
        there.destroy()
        socket.destroy()
      })
    }
  })
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))

  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    meet: (fault: Fault) => void faults.unshift({ ...fault }),
    close(): void {
      for (const socket of sockets) socket.destroy()
      proxy.close()
    },
  }
}
