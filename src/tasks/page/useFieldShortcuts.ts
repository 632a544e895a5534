/*
 * Listens for keydown on the window while active and moves the focus to the input registered for
 * the pressed key.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { getShortcutKey } from '@/lib/shortcutKey'

/** Single-letter shortcuts: each key of `fields` focuses its field, unless the user is typing or a dialog is open. */
export function useFieldShortcuts(fields: Record<string, RefObject<HTMLInputElement | null>>, isActive: boolean): void {
  // An effect event sees the `fields` of the latest render, so the listener is only replaced when
  // `isActive` changes.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event
    const isTyping =
      target instanceof HTMLElement && target.closest('input, textarea, select, [contenteditable="true"]')
    const hasOpenLayer = document.querySelector('[role="dialog"], [role="menu"]')
    if (isTyping || hasOpenLayer || event.ctrlKey || event.metaKey || event.altKey) return
    const field = fields[getShortcutKey(event)]?.current
    if (!field) return
    // Otherwise the pressed letter would be typed into the field that receives the focus.
    event.preventDefault()
    field.focus()
  })

  useEffect(() => {
    if (!isActive) return
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [isActive])
}
