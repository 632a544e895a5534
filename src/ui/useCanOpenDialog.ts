import { useEffect, useRef, useState } from 'react'
import { loadOverlays } from './useOverlays'

const pause = 1500
/** Somebody with the caret in a text may be looking for the next word. */
const pauseInText = 15_000
const lookEvery = 300
const opened = '[role="menu"], [aria-modal="true"]'
const fields = 'input, textarea, select, [contenteditable="true"]'

/**
 * For a dialog that opens by itself, which would take the keyboard from whoever is writing, and read their next blank as an
 * answer. True once nobody is, and from then on for as long as it is wanted.
 */
export function useCanOpenDialog(isWanted: boolean): boolean {
  const lastUse = useRef(Number.NEGATIVE_INFINITY)
  const [isQuiet, setQuiet] = useState(false)
  useEffect(() => {
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    const note = () => {
      lastUse.current = performance.now()
    }
    for (const type of ['keydown', 'pointerdown']) window.addEventListener(type, note, options)
    return () => listening.abort()
  }, [])

  useEffect(() => {
    if (!isWanted) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isCurrent = true
    const look = () => {
      if (!isCurrent) return
      const isInText = !!document.activeElement?.matches(fields)
      const isUsed = performance.now() - lastUse.current < (isInText ? pauseInText : pause)
      if (isUsed || document.querySelector(opened)) timer = setTimeout(look, lookEvery)
      else setQuiet(true)
    }
    // Once the moment has come, nothing of the dialog is to be waited for. The dialog itself says when it can't be had.
    loadOverlays().then(look, look)
    return () => {
      isCurrent = false
      clearTimeout(timer)
      setQuiet(false)
    }
  }, [isWanted])

  return isWanted && isQuiet
}
