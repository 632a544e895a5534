/*
 * Mirrors the keyboard values on the root element into React state, by observing the attributes
 * that hold them instead of listening to the keyboard itself.
 */
import { useEffect, useState } from 'react'
import { isNativeApp } from './nativeApp'

interface SoftKeyboard {
  visible: boolean
  /** In px. */
  height: number
}

const hidden: SoftKeyboard = { visible: false, height: 0 }

/** The on-screen keyboard in the phone app. Never visible in browsers. */
export function useSoftKeyboard(): SoftKeyboard {
  const [keyboard, setKeyboard] = useState(readKeyboard)
  useEffect(() => {
    const update = () =>
      setKeyboard((before) => {
        const now = readKeyboard()
        // `style` also changes for other properties, such as `--keyboard-cover`. Keeping the old
        // object then spares a render.
        return now.visible === before.visible && now.height === before.height ? before : now
      })
    // Catches a change between the first render and this effect, which the observer would miss.
    update()
    if (!isNativeApp()) return
    const observer = new MutationObserver(update)
    observer.observe(document.documentElement, { attributeFilter: ['data-keyboard', 'style'] })
    return () => observer.disconnect()
  }, [])

  return keyboard
}

/** `useNativeKeyboardInsets` sets these values on the root element. */
function readKeyboard(): SoftKeyboard {
  if (typeof document === 'undefined' || !isNativeApp()) return hidden
  const { dataset, style } = document.documentElement
  const height = Number.parseFloat(style.getPropertyValue('--keyboard-height'))
  // "300px" gives 300; a missing property parses to NaN, and gives 0.
  return { visible: dataset.keyboard === 'open', height: height > 0 && Number.isFinite(height) ? height : 0 }
}
