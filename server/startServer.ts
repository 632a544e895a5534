import type { AddressInfo } from 'node:net'
import type { FastifyInstance } from 'fastify'
import { buildApp } from './app'
import { ensureTempFolder, openDataFolder } from './data/dataFolder'
import { lockDataFolder } from './data/dataLock'
import type { Settings } from './types'

/** Starts the server. `settings.restart` closes and reopens it at the same address, for instance after a restore. */
export async function startServer(
  settings: Parameters<typeof buildApp>[0] & Partial<Settings>,
  address: { port: number; host: string },
) {
  let { port } = address
  openDataFolder(settings.dataFolder)
  ensureTempFolder(settings.dataFolder)
  const unlock = await lockDataFolder(settings.dataFolder)
  let app = await open().catch((error) => {
    unlock()
    throw error
  })

  async function open(): Promise<FastifyInstance> {
    const next = await buildApp({ ...settings, restart })
    await next.listen({ port, host: address.host })
    return next
  }

  async function restart(): Promise<void> {
    await app.close()
    app = await open()
  }

  // With port 0, later restarts keep the port of the first start.
  port = (app.server.address() as AddressInfo).port
  return {
    get app() {
      return app
    },
    port,
    async close() {
      await app.close()
      unlock()
    },
  }
}
