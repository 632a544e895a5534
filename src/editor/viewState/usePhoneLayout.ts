import { useEffect, useState } from 'react'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'
import { useMediaQuery } from '@/ui/useMediaQuery'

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
  const isPhone = useMediaQuery('(max-width: 767px)')
  const { visible } = useSoftKeyboard()
  const [isToolbarExpanded, setToolbarExpanded] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tools fold back whenever one of these changes
  useEffect(() => setToolbarExpanded(false), [noteId, isPhone, visible])
  return { isPhone, isCompact: isPhone && editable && visible, isToolbarExpanded, setToolbarExpanded }
}
