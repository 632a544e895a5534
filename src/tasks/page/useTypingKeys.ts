import { type RefObject, useEffect } from 'react'
import { useLatest } from '@/lib/useLatest'

/** Single letters that lead to a field, while nobody is typing anywhere. */
export function useTypingKeys(fields: Record<string, RefObject<HTMLInputElement | null>>, isOn: boolean): void {
  const latest = useLatest(fields)
  useEffect(() => {
    if (!isOn) return
    const follow = (event: KeyboardEvent) => {
      const { target, key } = event
      const isTyping =
        target instanceof HTMLElement && target.closest('input, textarea, select, [contenteditable="true"]')
      const isElsewhere = document.querySelector('[role="dialog"], [role="menu"]')
      if (isTyping || isElsewhere || event.ctrlKey || event.metaKey || event.altKey) return
      const field = latest.current[key.toLowerCase()]?.current
      if (!field) return
      event.preventDefault()
      field.focus()
    }
    window.addEventListener('keydown', follow)
    return () => window.removeEventListener('keydown', follow)
  }, [isOn])
}
