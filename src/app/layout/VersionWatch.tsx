import { type ComponentType, useEffect, useState } from 'react'

const firstDelay = 3000
const retryDelay = 60_000

/** Nobody waits for it at the start. It has to be there before the server changes, since then its file is gone. */
export function VersionWatch() {
  const [Banner, setBanner] = useState<ComponentType | null>(null)
  useEffect(() => {
    let timer = setTimeout(load, firstDelay)
    async function load(): Promise<void> {
      try {
        const { VersionBanner } = await import('./VersionBanner')
        setBanner(() => VersionBanner)
      } catch {
        timer = setTimeout(load, retryDelay)
      }
    }
    return () => clearTimeout(timer)
  }, [])
  return Banner && <Banner />
}
