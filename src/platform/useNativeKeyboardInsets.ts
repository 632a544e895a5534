import { useEffect } from 'react'
import { isHarmonyOS, isNativeApp, onSoftKeyboard } from './nativeApp'

/** In the phone app: tells the styles how much of the page the keyboard covers, and keeps the focused field in view. */
export function useNativeKeyboardInsets(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const { dataset, style } = document.documentElement
    return onSoftKeyboard((height) => {
      style.setProperty('--keyboard-height', `${height}px`)
      if (!height) {
        delete dataset.keyboard
        return
      }
      dataset.keyboard = 'open'
      requestAnimationFrame(() => document.activeElement?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }))
    })
  }, [])
}
