import { api } from '@/api'
import { wait } from '@/lib/wait'

const delay = 1000
const maxTries = 60

/** Waits until the server has restarted after a restore. Until then, all requests fail. */
export async function waitForServerRestart(): Promise<void> {
  for (let tries = 0; tries < maxTries; tries += 1) {
    if (await api.getVersion().catch(() => null)) return
    await wait(delay)
  }
}
