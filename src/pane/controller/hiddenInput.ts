import { isMoreThanTitle, pasteInto } from '@/ui/pasteBelowTitle'

/*
 * An invisible field that has the focus while a converted note has no editor, so that input methods work too. Clipboard
 * content pasted there is held as one private character of the text, until the editor can paste it with its formats and
 * files.
 */

const heldPastes = new Map<string, DataTransfer>()
const [firstPrivateCharacter, privateCharacterCount] = [0xe000, 6400]
const privateCharacters = /([\uE000-\uF8FF])/
let pasteCount = 0

/** Milliseconds after a composed word, in which the next one usually begins. */
const typingPause = 300

export type HiddenInput = ReturnType<typeof openHiddenInput>

/** Creates the field and focuses it. Passes typed, composed and pasted text to `onTyped`. */
export function openHiddenInput(onTyped: (typed: string) => void) {
  const field = document.createElement('textarea')
  let isComposing = false
  let lastComposedAt = Number.NEGATIVE_INFINITY
  let deletions = ''
  /** Starts with one "\b" for each character deleted before the caret. */
  const read = () => deletions + field.value
  const notify = () => isComposing || onTyped(expandPastes(read()))
  // As in titles: browsers reset the input method when the focus moves to a field of another kind.
  field.autocomplete = 'off'
  field.spellcheck = false
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  field.addEventListener('compositionstart', () => {
    isComposing = true
  })
  field.addEventListener('compositionend', () => {
    isComposing = false
    lastComposedAt = performance.now()
    notify()
  })
  field.addEventListener('input', notify)
  field.addEventListener('paste', holdPaste)
  field.addEventListener('keydown', ({ key }) => {
    if (key !== 'Backspace' || field.value) return
    deletions += '\b'
    notify()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  return {
    hasFocus: () => document.activeElement === field,
    /** false while the user writes with an input method: it would drop the letters typed around a change of focus. */
    canLoseFocus: () => !isComposing && performance.now() - lastComposedAt > typingPause,
    read,
    close: () => field.remove(),
  }
}

/** The text of the field, with the plain text of pastes. */
const expandPastes = (text: string): string =>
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

/** Passes typed text to `type`, and each paste to the editor's element, in their order. */
export function replayInput(text: string, editor: Element, type: (typed: string) => void): void {
  for (const part of text.split(privateCharacters)) {
    const clipboardData = heldPastes.get(part)
    if (clipboardData) {
      heldPastes.delete(part)
      pasteInto(editor, clipboardData)
    } else if (part) type(part)
  }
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
