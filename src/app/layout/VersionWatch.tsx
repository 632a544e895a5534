import { type ComponentType, useEffect, useState } from 'react'

const firstDelay = 3000
const retryDelay = 60_000

/** Loads the banner shortly after the start: once the server was updated, its file no longer exists. */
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
