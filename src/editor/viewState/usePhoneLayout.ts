import { useEffect, useState } from 'react'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'
import { useIsPhone } from '@/ui/useIsPhone'

export interface PhoneLayout {
  /** Narrower than 768 px. */
  isPhone: boolean
  /** A phone with the keyboard open for title or text. */
  isCompact: boolean
  /** The whole toolbar is open below the phone's short one. */
  isToolbarExpanded: boolean
  setToolbarExpanded(expanded: boolean): void
}

export function usePhoneLayout(noteId: string, editable: boolean): PhoneLayout {
  const isPhone = useIsPhone()
  const { visible } = useSoftKeyboard()
  const isTagFieldFocused = useIsTagFieldFocused()
  const [isToolbarExpanded, setToolbarExpanded] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the toolbar closes when one of these changes
  useEffect(() => setToolbarExpanded(false), [noteId, isPhone, visible])
  return {
    isPhone,
    isCompact: isPhone && editable && visible && !isTagFieldFocused,
    isToolbarExpanded,
    setToolbarExpanded,
  }
}

/** true while the tag field has the focus: the compact layout would remove it and close the keyboard. */
function useIsTagFieldFocused(): boolean {
  const [isTagFieldFocused, setTagFieldFocused] = useState(false)
  useEffect(() => {
    const onFocusIn = ({ target }: FocusEvent) =>
      setTagFieldFocused(target instanceof Element && target.closest('.tag-input-area') !== null)
    document.addEventListener('focusin', onFocusIn)
    return () => document.removeEventListener('focusin', onFocusIn)
  }, [])

  return isTagFieldFocused
}
