import { useEffect } from 'react'
import { keepCaretInView } from './keepCaretInView'
import { isHarmonyOS, isNativeApp, onSoftKeyboard } from './nativeApp'

const settlingDelay = 1000

/** In the phone app, the page ends above the keyboard (`--keyboard-cover`), and the focused field stays in view. */
export function useNativeKeyboardInsets(): void {
  useEffect(() => {
    if (!isNativeApp() || isHarmonyOS()) return
    const { dataset, style } = document.documentElement
    const cover = createKeyboardCover(window)
    const write = () => {
      style.setProperty('--keyboard-cover', `${cover.height()}px`)
      if (dataset.keyboard) requestAnimationFrame(keepCaretInView)
    }
    const resized = () => {
      cover.pageResized()
      write()
    }
    window.addEventListener('resize', resized)
    const stopListening = onSoftKeyboard((height) => {
      cover.keyboardMoved(height)
      style.setProperty('--keyboard-height', `${height}px`)
      if (height) dataset.keyboard = 'open'
      else delete dataset.keyboard
      write()
    })
    return () => {
      window.removeEventListener('resize', resized)
      stopListening()
      // The keyboard closes with its field, but this hook no longer receives the event.
      style.removeProperty('--keyboard-cover')
      style.removeProperty('--keyboard-height')
      delete dataset.keyboard
    }
  }, [])
}

/**
 * Calculates how much of the page the keyboard covers. Some systems lay it over the page. Others shrink the page,
 * shortly before or after the keyboard event.
 */
export function createKeyboardCover(page: { innerWidth: number; innerHeight: number }) {
  let keyboard = 0
  let width = page.innerWidth
  let wholeHeight = page.innerHeight
  let givesWay = false
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    height: () => Math.max(0, Math.min(keyboard, keyboard - (wholeHeight - page.innerHeight))),
    keyboardMoved(height: number) {
      keyboard = height
    },
    pageResized() {
      clearTimeout(timer)
      if (page.innerWidth !== width) {
        width = page.innerWidth
        wholeHeight = page.innerHeight + (givesWay ? keyboard : 0)
      } else if (keyboard) givesWay = page.innerHeight < wholeHeight
      else {
        timer = setTimeout(() => {
          if (!keyboard) wholeHeight = page.innerHeight
        }, settlingDelay)
      }
    },
  }
}
