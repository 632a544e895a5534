import { type RefObject, useEffect, useLayoutEffect } from 'react'

export const maxTitleLength = 1000

/** Fits the height of a field to its text, in browsers without `field-sizing`. */
export function fitHeight(area: HTMLTextAreaElement): void {
  if (!window.CSS?.supports || CSS.supports('field-sizing', 'content')) return
  area.style.height = 'auto'
  area.style.height = `${area.scrollHeight}px`
}

/** Calls `fitHeight` after each render of the calling component, and when the window is resized. */
export function useFitHeight(field: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    if (field.current) fitHeight(field.current)
  })
  useEffect(() => {
    const refit = () => field.current && fitHeight(field.current)
    window.addEventListener('resize', refit)
    return () => window.removeEventListener('resize', refit)
  }, [field])
}

/** For titles, which wrap but have only one line: pasted line breaks become spaces before they are in the text. */
export function useOneLine(field: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const joinLines = (event: InputEvent) => {
      const isLineBreak = event.inputType === 'insertLineBreak'
      if (!isLineBreak && !/[\r\n]/.test(event.data ?? '')) return
      event.preventDefault()
      // Text inserted by this command can be undone.
      if (event.data) document.execCommand('insertText', false, event.data.replaceAll(/\r\n?|\n/g, ' '))
    }
    const area = field.current
    area?.addEventListener('beforeinput', joinLines)
    return () => area?.removeEventListener('beforeinput', joinLines)
  }, [field])
}
