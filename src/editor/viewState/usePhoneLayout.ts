import { useEffect, useState } from 'react'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'
import { useIsPhone } from '@/ui/useIsPhone'

export interface PhoneLayout {
  /** Narrower than 768 px. */
  isPhone: boolean
  /** A phone with the keyboard open for title or text. */
  isCompact: boolean
  /** All tools are unfolded below the phone's short row. */
  isToolbarExpanded: boolean
  setToolbarExpanded(expanded: boolean): void
}

export function usePhoneLayout(noteId: string, editable: boolean): PhoneLayout {
  const isPhone = useIsPhone()
  const { visible } = useSoftKeyboard()
  const isTagging = useIsTagging()
  const [isToolbarExpanded, setToolbarExpanded] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tools fold back whenever one of these changes
  useEffect(() => setToolbarExpanded(false), [noteId, isPhone, visible])
  return { isPhone, isCompact: isPhone && editable && visible && !isTagging, isToolbarExpanded, setToolbarExpanded }
}

/** The field for tags would go while somebody types in it, and the keyboard with it. */
function useIsTagging(): boolean {
  const [isTagging, setTagging] = useState(false)
  useEffect(() => {
    const follow = ({ target }: FocusEvent) =>
      setTagging(target instanceof Element && target.closest('.tag-input-area') !== null)
    document.addEventListener('focusin', follow)
    return () => document.removeEventListener('focusin', follow)
  }, [])

  return isTagging
}
