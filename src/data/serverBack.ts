import { api } from '@/api'
import { wait } from '@/lib/wait'

const delay = 1000
const maxTries = 60

/** Waits while the server begins again on other data; whatever is asked before that fails. */
export async function serverBack(): Promise<void> {
  for (let tries = 0; tries < maxTries; tries += 1) {
    const isBack = await api.getVersion().then(
      () => true,
      () => false,
    )
    if (isBack) return
    await wait(delay)
  }
}
