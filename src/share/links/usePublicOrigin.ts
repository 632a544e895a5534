import { useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { buildPublicLink, resolvePublicOrigin, useSiteConfig } from '@/shell/site'

/** Follows the site's settings, also while they are changed. */
export function usePublicOrigin() {
  const { publicWebOrigin, publicWebOriginSource } = useSiteConfig().siteConfig
  return useMemo(() => {
    const options = { runtimeOrigin: publicWebOrigin, runtimeSource: publicWebOriginSource }
    return {
      publicOrigin: resolvePublicOrigin(options),
      linkOf: (share: { shareToken: string }) => buildPublicLink(`/share/${share.shareToken}`, options),
    }
  }, [publicWebOrigin, publicWebOriginSource])
}

/** null: not known yet. The server has the last word anyway. */
export function useIsAdministrator(): boolean | null {
  const [isAdministrator, setAdministrator] = useState<boolean | null>(null)
  useEffect(() => {
    let isCurrent = true
    const tell = (answer: boolean) => isCurrent && setAdministrator(answer)
    api.getMe().then(
      ({ role }) => tell(role === 'admin'),
      () => tell(false),
    )
    return () => {
      isCurrent = false
    }
  }, [])

  return isAdministrator
}

export function openInNewTab(address: string): void {
  window.open(address, '_blank', 'noopener,noreferrer')
}
