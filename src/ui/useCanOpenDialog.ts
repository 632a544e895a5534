import { useEffect, useRef, useState } from 'react'
import { loadOverlays } from './useOverlays'

const minIdle = 1500
/** Milliseconds while a text field has the focus: the user may only be thinking. */
const minIdleInText = 15_000
const checkInterval = 300
const openOverlays = '[role="menu"], [aria-modal="true"]'
const fields = 'input, textarea, select, [contenteditable="true"]'

/**
 * For dialogs that open by themselves. If the user is typing, the dialog would get the next keys, and a space would
 * press a button. Returns true once there was no input for a while, until `isWanted` is false.
 */
export function useCanOpenDialog(isWanted: boolean): boolean {
  const lastUse = useRef(Number.NEGATIVE_INFINITY)
  const [isQuiet, setQuiet] = useState(false)
  useEffect(() => {
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    const recordUse = () => {
      lastUse.current = performance.now()
    }
    for (const type of ['keydown', 'pointerdown']) window.addEventListener(type, recordUse, options)
    return () => listening.abort()
  }, [])

  useEffect(() => {
    if (!isWanted) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isCurrent = true
    const check = () => {
      if (!isCurrent) return
      const isInText = !!document.activeElement?.matches(fields)
      const isUsed = performance.now() - lastUse.current < (isInText ? minIdleInText : minIdle)
      if (isUsed || document.querySelector(openOverlays)) timer = setTimeout(check, checkInterval)
      else setQuiet(true)
    }
    // Load the code first, so that the dialog opens at once. The dialog reports a failure itself.
    loadOverlays().then(check, check)
    return () => {
      isCurrent = false
      clearTimeout(timer)
      setQuiet(false)
    }
  }, [isWanted])

  return isWanted && isQuiet
}
