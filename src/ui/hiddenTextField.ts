import { maxTitleLength } from './growingField'

/*
 * An invisible field that has the focus while an editor is loading, so that input methods work too. Clipboard content
 * pasted there is held as one private character of the text, until the editor can paste it with its formats and files.
 */

const heldPastes = new Map<string, DataTransfer>()
const [firstPrivateCharacter, privateCharacterCount] = [0xe000, 6400]
const privateCharacters = /([\uE000-\uF8FF])/
let pasteCount = 0

/** Milliseconds after a composed word, in which the next one usually begins. */
const typingPause = 300

export interface HiddenTextField {
  readonly element: HTMLTextAreaElement
  isComposing(): boolean
  /** false while the user writes with an input method: it would drop the letters typed around a change of focus. */
  canLoseFocus(): boolean
}

/** Creates the field and focuses it. */
export function openHiddenTextField(): HiddenTextField {
  const element = document.createElement('textarea')
  let isComposing = false
  let lastComposedAt = Number.NEGATIVE_INFINITY
  // As in titles: browsers reset the input method when the focus moves to a field of another kind.
  element.autocomplete = 'off'
  element.spellcheck = false
  element.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  element.addEventListener('compositionstart', () => {
    isComposing = true
  })
  element.addEventListener('compositionend', () => {
    isComposing = false
    lastComposedAt = performance.now()
  })
  element.addEventListener('paste', holdPaste)
  document.body.append(element)
  element.focus({ preventScroll: true })
  return {
    element,
    isComposing: () => isComposing,
    canLoseFocus: () => !isComposing && performance.now() - lastComposedAt > typingPause,
  }
}

/** The text of the field, with the plain text of pastes. */
export const expandPastes = (text: string): string =>
  text.replaceAll(new RegExp(privateCharacters, 'g'), (character) => {
    const paste = heldPastes.get(character)
    return paste ? paste.getData('text/plain') : character
  })

/** Splits text for a title and the text below it. Pastes that don't fit into a title belong to the text. */
export function splitFirstLine(text: string): { line: string; rest: string | null } {
  function isEnd(character: string): boolean {
    const paste = heldPastes.get(character)
    return character === '\n' || (paste !== undefined && isMoreThanTitle(paste))
  }
  const end = text.split('').findIndex(isEnd)
  if (end === -1) return { line: expandPastes(text), rest: null }
  return { line: expandPastes(text.slice(0, end)), rest: text.slice(text[end] === '\n' ? end + 1 : end) }
}

/** Pictures, several lines and long texts belong below the title of a new note. */
export function isMoreThanTitle(paste: DataTransfer): boolean {
  const text = paste.getData('text/plain').trim()
  return !text || text.includes('\n') || text.length > maxTitleLength
}

/** Passes typed text to `type`, and each paste to the editor's element, in their order. */
export function replayInput(text: string, editor: Element | null, type: (typed: string) => void): void {
  for (const part of text.split(privateCharacters)) {
    const clipboardData = heldPastes.get(part)
    if (clipboardData) {
      heldPastes.delete(part)
      pasteInto(editor, clipboardData)
    } else if (part) type(part)
  }
}

/** Lets an editor handle a paste that reached another field. */
export function pasteInto(editor: Element | null, clipboardData: DataTransfer): void {
  // Firefox ignores this field of the constructor of `ClipboardEvent`.
  const event = new Event('paste', { bubbles: true, cancelable: true })
  editor?.dispatchEvent(Object.defineProperty(event, 'clipboardData', { value: clipboardData }))
}

function holdPaste(event: ClipboardEvent): void {
  const { clipboardData, target } = event
  if (!clipboardData || !(target instanceof HTMLTextAreaElement)) return
  event.preventDefault()
  const character = String.fromCharCode(firstPrivateCharacter + (pasteCount++ % privateCharacterCount))
  heldPastes.set(character, copyClipboard(clipboardData))
  target.setRangeText(character, target.selectionStart, target.selectionEnd, 'end')
  target.dispatchEvent(new Event('input', { bubbles: true }))
}

/** The data of a paste event can't be read after it. */
function copyClipboard(data: DataTransfer): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data.types) if (type !== 'Files') copy.setData(type, data.getData(type))
  for (const file of data.files) copy.items.add(file)
  return copy
}
