import { useEffect, useRef, useState } from 'react'
import { loadOverlays } from './useOverlays'

const minIdle = 1500
/** Milliseconds while a text field has the focus: the user may only be thinking. */
const minIdleInText = 15_000
const checkInterval = 300
const openOverlaySelector = '#app-boot-splash, [role="menu"], [aria-modal="true"]'
const fieldSelector = 'input, textarea, select, [contenteditable="true"]'

/**
 * For dialogs that open by themselves. If the user is typing, the dialog would get the next keys, and a space would
 * press a button. Returns true once there was no input for a while, until `isWanted` is false.
 */
export function useCanOpenDialog(isWanted: boolean): boolean {
  const lastInput = useRef(0)
  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    const abortController = new AbortController()
    const options = { capture: true, signal: abortController.signal }
    const recordInput = () => {
      lastInput.current = performance.now()
    }
    for (const type of ['keydown', 'pointerdown']) window.addEventListener(type, recordInput, options)
    recordInput() // right after the start, the user may be about to type
    return () => abortController.abort()
  }, [])

  useEffect(() => {
    if (!isWanted) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isCurrent = true
    const check = () => {
      if (!isCurrent) return
      // Once it has closed, the user may be about to type, too.
      if (document.querySelector(openOverlaySelector)) lastInput.current = performance.now()
      const isInText = !!document.activeElement?.matches(fieldSelector)
      const isUserActive = performance.now() - lastInput.current < (isInText ? minIdleInText : minIdle)
      if (isUserActive) timer = setTimeout(check, checkInterval)
      else setIdle(true)
    }
    // Load the code first, so that the dialog opens at once. The dialog reports a failure itself.
    loadOverlays().then(check, check)
    return () => {
      isCurrent = false
      clearTimeout(timer)
      setIdle(false)
    }
  }, [isWanted])

  return isWanted && isIdle
}
