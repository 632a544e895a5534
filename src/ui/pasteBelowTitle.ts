import { maxTitleLength } from './growingField'

/** Pictures, several lines and long texts belong below the title of a new note. */
export function isMoreThanTitle(paste: DataTransfer): boolean {
  const text = paste.getData('text/plain').trim()
  return !text || text.includes('\n') || text.length > maxTitleLength
}

/** Lets an editor handle a paste that reached another field. */
export function pasteInto(editor: Element | null, clipboardData: DataTransfer): void {
  // Firefox ignores this field of the constructor of `ClipboardEvent`.
  const event = new Event('paste', { bubbles: true, cancelable: true })
  editor?.dispatchEvent(Object.defineProperty(event, 'clipboardData', { value: clipboardData }))
}
