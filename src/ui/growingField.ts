import { type RefObject, useEffect, useLayoutEffect } from 'react'

export const maxTitleLength = 1000

/** Replaces line breaks by spaces, for titles that wrap but have only one line. */
export function joinLines(area: HTMLTextAreaElement): void {
  if (!area.value.includes('\n')) return
  const caret = area.selectionEnd
  area.value = area.value.replaceAll('\n', ' ')
  area.setSelectionRange(caret, caret)
}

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
