import type { AddressInfo } from 'node:net'
import type { FastifyInstance } from 'fastify'
import { buildApp } from './app'
import { ensureTempFolder, openDataFolder } from './data/dataFolder'
import { lockDataFolder } from './data/dataLock'
import type { Settings } from './types'

/** The server at one address, which begins again by itself once its data were exchanged. */
export async function startServer(
  settings: Parameters<typeof buildApp>[0] & Partial<Settings>,
  place: { port: number; host: string },
) {
  let { port } = place
  openDataFolder(settings.dataFolder)
  ensureTempFolder(settings.dataFolder)
  const unlock = await lockDataFolder(settings.dataFolder)
  let app = await open().catch((error) => {
    unlock()
    throw error
  })

  async function open(): Promise<FastifyInstance> {
    const next = await buildApp({ ...settings, restart })
    await next.listen({ port, host: place.host })
    return next
  }

  async function restart(): Promise<void> {
    await app.close()
    app = await open()
  }

  // "Any free port" means the same one the next time.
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
