/*
 * Helpers for share links: the public address and the URLs built on it, whether the user is an
 * administrator, and opening an address in a new tab.
 */
import { useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { buildPublicLink, resolvePublicOrigin, useSiteConfig } from '@/shell/site'

export function usePublicOrigin() {
  const { publicWebOrigin, publicWebOriginSource } = useSiteConfig().siteConfig
  // The memo keeps `shareUrlOf` the same function until the configured address or its source
  // changes.
  return useMemo(() => {
    const options = { runtimeOrigin: publicWebOrigin, runtimeSource: publicWebOriginSource }
    return {
      publicOrigin: resolvePublicOrigin(options),
      shareUrlOf: (share: { shareToken: string }) => buildPublicLink(`/share/${share.shareToken}`, options),
    }
  }, [publicWebOrigin, publicWebOriginSource])
}

/** null: not known yet. Only for the display: the server checks permissions itself. */
export function useIsAdministrator(): boolean | null {
  const [isAdministrator, setAdministrator] = useState<boolean | null>(null)
  useEffect(() => {
    let isCurrent = true
    const update = (answer: boolean) => isCurrent && setAdministrator(answer)
    // A failed request counts as "no administrator", so the unknown state ends either way.
    api.getMe().then(
      ({ role }) => update(role === 'admin'),
      () => update(false),
    )
    // An answer that arrives after unmounting is dropped.
    return () => {
      isCurrent = false
    }
  }, [])

  return isAdministrator
}

export function openInNewTab(address: string): void {
  window.open(address, '_blank', 'noopener,noreferrer')
}
