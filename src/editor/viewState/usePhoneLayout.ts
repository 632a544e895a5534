import { useEffect, useState, useSyncExternalStore } from 'react'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'

const QUERY = '(max-width: 767px)'
const media = () => (typeof window.matchMedia === 'function' ? window.matchMedia(QUERY) : null)

function subscribeWidth(listener: () => void): () => void {
  const list = media()
  list?.addEventListener('change', listener)
  return () => list?.removeEventListener('change', listener)
}

export interface PhoneLayout {
  /** Narrower than 768 px. */
  isPhone: boolean
  /** A phone with the keyboard open. */
  isCompact: boolean
  /** All tools are unfolded below the phone's short row. */
  isToolbarExpanded: boolean
  setToolbarExpanded(expanded: boolean): void
}

export function usePhoneLayout(noteId: string, editable: boolean): PhoneLayout {
  const isPhone = useSyncExternalStore(subscribeWidth, () => media()?.matches ?? false)
  const { visible } = useSoftKeyboard()
  const [isToolbarExpanded, setToolbarExpanded] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tools fold back whenever one of these changes
  useEffect(() => setToolbarExpanded(false), [noteId, isPhone, visible])
  return { isPhone, isCompact: isPhone && editable && visible, isToolbarExpanded, setToolbarExpanded }
}
