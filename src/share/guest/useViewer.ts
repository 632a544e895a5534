import { useEffect, useState } from 'react'
import { api } from '@/api'
import { statusOf } from '@/lib/errors'
import { hasStoredToken, navigateToAppPath } from '@/shell/paths'

export interface Viewer {
  id: string
  name: string
}

/**
 * Who reads, when they have an account here. Asking also lets them edit where a sign-in is needed. null: nobody is signed
 * in. Fails when the server doesn't say.
 */
export async function askForViewer(): Promise<Viewer | null> {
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
    askForViewer().then(
      (answer) => isCurrent && setViewer(answer),
      () => {}, // a reader without a name reads as well
    )
    return () => {
      isCurrent = false
    }
  }, [])

  return viewer
}

/** And back again, once they are signed in. */
export function goToSignIn(shareToken: string): void {
  const path = encodeURIComponent(`/share/${shareToken}`)
  navigateToAppPath(`/login?redirect=${path}`)
}
