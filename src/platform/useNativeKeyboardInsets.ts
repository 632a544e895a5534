import { useEffect } from 'react'
import { isHarmonyOS, isNativeApp, onSoftKeyboard } from './nativeApp'
import { scrollCaretIntoView } from './scrollCaretIntoView'

const settlingDelay = 1000

/** In the phone app, the page ends above the keyboard (`--keyboard-cover`), and the focused field stays in view. */
export function useNativeKeyboardInsets(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const { dataset, style } = document.documentElement
    const cover = createKeyboardCover(window)
    const updateStyles = () => {
      style.setProperty('--keyboard-cover', `${cover.height()}px`)
      if (dataset.keyboard) requestAnimationFrame(scrollCaretIntoView)
    }
    const handleResize = () => {
      cover.handlePageResize()
      updateStyles()
    }
    window.addEventListener('resize', handleResize)
    const stopListening = onSoftKeyboard((height) => {
      cover.setKeyboardHeight(height)
      style.setProperty('--keyboard-height', `${height}px`)
      if (height) dataset.keyboard = 'open'
      else delete dataset.keyboard
      updateStyles()
    })
    return () => {
      window.removeEventListener('resize', handleResize)
      stopListening()
      // The keyboard closes with its field, but this hook no longer receives the event.
      style.removeProperty('--keyboard-cover')
      style.removeProperty('--keyboard-height')
      delete dataset.keyboard
    }
  }, [])
}

/** How much of the page the keyboard covers. Some systems shrink the page instead, before or after the event. */
export function createKeyboardCover(page: { innerWidth: number; innerHeight: number }) {
  let keyboardHeight = 0
  let width = page.innerWidth
  let fullHeight = page.innerHeight
  let isPageShrinking = false
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    height: () => Math.max(0, Math.min(keyboardHeight, keyboardHeight - (fullHeight - page.innerHeight))),
    setKeyboardHeight(height: number) {
      keyboardHeight = height
    },
    handlePageResize() {
      clearTimeout(timer)
      if (page.innerWidth !== width) {
        width = page.innerWidth
        fullHeight = page.innerHeight + (isPageShrinking ? keyboardHeight : 0)
      } else if (keyboardHeight) isPageShrinking = page.innerHeight < fullHeight
      else {
        timer = setTimeout(() => {
          if (!keyboardHeight) fullHeight = page.innerHeight
        }, settlingDelay)
      }
    },
  }
}
