import { useEffect, useState } from 'react'
import { api } from '@/api'
import { statusOf } from '@/lib/errors'
import { hasStoredToken, navigateToAppPath } from '@/shell/paths'

export interface Viewer {
  id: string
  name: string
}

/**
 * The signed-in user; null if there is none. The request also renews the session, which links that require an account
 * need. Throws if the server can't be reached.
 */
export async function fetchViewer(): Promise<Viewer | null> {
  if (!hasStoredToken()) return null
  try {
    const { id, displayName, username } = await api.getMe()
    return { id, name: displayName || username || '' }
  } catch (error) {
    if ([401, 403].includes(statusOf(error) ?? 0)) return null
    throw error
  }
}

export function useViewer(): Viewer | null {
  const [viewer, setViewer] = useState<Viewer | null>(null)
  useEffect(() => {
    let isCurrent = true
    fetchViewer().then(
      (user) => isCurrent && setViewer(user),
      () => {}, // not needed for reading
    )
    return () => {
      isCurrent = false
    }
  }, [])

  return viewer
}

/** Returns to the shared note after signing in. */
export function goToSignIn(shareToken: string): void {
  const path = encodeURIComponent(`/share/${shareToken}`)
  navigateToAppPath(`/login?redirect=${path}`)
}
