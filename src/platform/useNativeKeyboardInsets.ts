import { useEffect } from 'react'
import { keepCaretInView } from './keepCaretInView'
import { isHarmonyOS, isNativeApp, onSoftKeyboard } from './nativeApp'

const settlingDelay = 1000

/** In the phone app: the page ends where the keyboard begins (`--page-height`), and the focused field stays in view. */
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
      // The keyboard goes with the field that it was for, and nobody hears of it any more.
      style.removeProperty('--keyboard-cover')
      style.removeProperty('--keyboard-height')
      delete dataset.keyboard
    }
  }, [])
}

/**
 * How much of the page lies behind the keyboard. Some systems lay it over the page; others make the page smaller for it,
 * shortly before or after they tell of it.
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
        // The phone was turned.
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
