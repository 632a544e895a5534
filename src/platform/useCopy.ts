import { useEffect, useRef, useState } from 'react'
import { copyTextToClipboard } from './clipboard'

const resetDelay = 1500

/** State of a copy button: `isCopied` is true for a moment after a success. */
export function useCopy() {
  const [isCopied, setCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async (text: string): Promise<boolean> => {
    if (!(await copyTextToClipboard(text))) return false
    setCopied(true)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopied(false), resetDelay)
    return true
  }

  return { isCopied, copy }
}
