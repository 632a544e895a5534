import { type RefObject, useEffect, useEffectEvent } from 'react'

/** Single-letter shortcuts: each key of `fields` focuses its field, unless the user is typing or a dialog is open. */
export function useTypingKeys(fields: Record<string, RefObject<HTMLInputElement | null>>, isOn: boolean): void {
  const follow = useEffectEvent((event: KeyboardEvent) => {
    const { target, key } = event
    const isTyping =
      target instanceof HTMLElement && target.closest('input, textarea, select, [contenteditable="true"]')
    const isElsewhere = document.querySelector('[role="dialog"], [role="menu"]')
    if (isTyping || isElsewhere || event.ctrlKey || event.metaKey || event.altKey) return
    const field = fields[key.toLowerCase()]?.current
    if (!field) return
    event.preventDefault()
    field.focus()
  })

  useEffect(() => {
    if (!isOn) return
    window.addEventListener('keydown', follow)
    return () => window.removeEventListener('keydown', follow)
  }, [isOn])
}
