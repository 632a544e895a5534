import { useEffect, useState } from 'react'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'
import { useIsPhone } from '@/ui/useIsPhone'

export interface PhoneLayout {
  /** Narrower than 768 px. */
  isPhone: boolean
  /** A phone with the keyboard open for title or text. */
  isCompact: boolean
  isToolbarExpanded: boolean
  setToolbarExpanded(expanded: boolean): void
}

export function usePhoneLayout(noteId: string, editable: boolean): PhoneLayout {
  const isPhone = useIsPhone()
  const { visible } = useSoftKeyboard()
  const isTagFocused = useIsTagFieldFocused()
  const [isToolbarExpanded, setToolbarExpanded] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the toolbar closes when one of these changes
  useEffect(() => setToolbarExpanded(false), [noteId, isPhone, visible])
  return {
    isPhone,
    isCompact: isPhone && editable && visible && !isTagFocused,
    isToolbarExpanded,
    setToolbarExpanded,
  }
}

/** true while the tag field has the focus: the compact layout would remove it and close the keyboard. */
function useIsTagFieldFocused(): boolean {
  const [isTagFocused, setTagFocused] = useState(false)
  useEffect(() => {
    const onFocusIn = ({ target }: FocusEvent) =>
      setTagFocused(target instanceof Element && target.closest('.tag-input-area') !== null)
    document.addEventListener('focusin', onFocusIn)
    return () => document.removeEventListener('focusin', onFocusIn)
  }, [])

  return isTagFocused
}
