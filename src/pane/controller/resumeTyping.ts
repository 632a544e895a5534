/*
 * Puts the caret of a newly mounted editor back where it was and replays the text collected by a
 * hidden input. A title caret is mapped by offset; a body caret is found by matching the letters
 * around it, because markup and positions can differ between editors. The source and rich text
 * branches then recreate the spaces or new line that letters can't describe. Replay comes last,
 * since it types at whatever selection the earlier steps left in the view.
 */
import type { EditorView as SourceView } from '@codemirror/view'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { MountedEditor } from '@/editor/focusedEditor'
import { mapTextOffset } from '@/editor/titleDraft'
import type { HiddenInput } from './hiddenInput'
import {
  type Caret,
  hasLetters,
  type LetterPositions,
  listMarker,
  readLetters,
  type TitleCaret,
  textBetween,
} from './readCaret'

/** Restores the caret in the new editor and inserts the text typed in the meantime. */
export function resumeTyping(
  editor: MountedEditor,
  caret: Caret | TitleCaret,
  hiddenInput: Pick<HiddenInput, 'read' | 'hasFocus'>,
): void {
  // Both values are read before focus moves to the editor, which would change the answer of
  // `hasFocus`. Text typed without focus is still inserted, but focus is then left where it is.
  const typed = hiddenInput.read()
  const hasFocus = hiddenInput.hasFocus()
  if (!hasFocus && !typed) return
  if ('value' in caret) {
    if (hasFocus) editor.title?.input.current?.focus()
    resumeInTitle(editor, caret, typed)
    return
  }
  if (hasFocus) editor.view.focus()
  const head = findCaretPosition(readLetters(editor), caret)
  if (editor.kind === 'markdown') resumeInSource(editor.view, head, caret)
  else resumeInRichText(editor, head, caret, typed)
  typeText(editor, typed)
}

/**
 * Only the text before the first line break goes into the title: with "ab\ncd", "ab" is inserted
 * here and "cd" is typed into the body after Enter.
 */
function resumeInTitle(editor: MountedEditor, { value, at }: TitleCaret, text: string): void {
  const title = editor.title?.input.current
  if (!title) return
  const [typed = '', ...lines] = text.split('\n')
  // Counts correctly as long as the backspaces come first: "\b\bxy" gives 2, so "xy" replaces the
  // two characters before the caret.
  const deletedCount = typed.lastIndexOf('\b') + 1
  const caret = mapTextOffset(value, at, title.value)
  title.setSelectionRange(caret, caret)
  if (typed) {
    title.setRangeText(typed.slice(deletedCount), Math.max(0, caret - deletedCount), caret, 'end')
    // `setRangeText` fires no event itself, so listeners would miss the new title.
    title.dispatchEvent(new Event('input', { bubbles: true }))
  }
  if (lines.length === 0) return
  pressKey(title, 'Enter')
  typeText(editor, lines.join('\n'))
}

function resumeInSource(view: SourceView, head: number | null, caret: Caret): void {
  const { doc } = view.state
  // If no letters match, the caret goes to the end of the document.
  const end = head ?? doc.length
  const moveCaret = (anchor: number) => view.dispatch({ selection: { anchor }, scrollIntoView: true })
  if (caret.isAtStart) {
    moveCaret(end)
    return
  }
  if (!caret.newLineIn) {
    // Reads one character more than the gap, so that `compareGap` can see whether a space follows
    // it.
    const { presentLength, missing } = compareGap(caret, doc.sliceString(end, end + caret.gap.length + 1))
    moveCaret(end + presentLength)
    insertInSource(view, missing)
    return
  }
  let line = doc.lineAt(end)
  const getLineBelow = () => (line.number < doc.lines ? doc.line(line.number + 1) : null)
  if (caret.newLineIn === 'list') {
    const below = getLineBelow()
    // An empty item that survived the conversion is reused; pressing Enter as well would add a
    // second one.
    const isItemEmpty = below && listMarker.test(below.text) && !below.text.replace(listMarker, '').trim()
    moveCaret((isItemEmpty ? below : line).to)
    if (!isItemEmpty) pressKey(view.contentDOM, 'Enter')
    else if (!below.text.endsWith(' ')) insertInSource(view, ' ')
    return
  }
  if (caret.newLineIn === 'text') {
    // Skip the closing line of tables and code blocks.
    for (let below = getLineBelow(); below?.text.trim() && !hasLetters(below.text); below = getLineBelow()) line = below
  }
  moveCaret(line.to)
  // Markdown needs a blank line to start a new paragraph, while in code a single line break is
  // enough.
  insertInSource(view, caret.newLineIn === 'code' ? '\n' : '\n\n')
}

function insertInSource(view: SourceView, text: string): void {
  if (text) view.dispatch(view.state.replaceSelection(text), { userEvent: 'input.type' })
}

type RichTextEditor = Extract<MountedEditor, { kind: 'tiptap' }>

function resumeInRichText({ view, putCaret }: RichTextEditor, head: number | null, caret: Caret, typed: string): void {
  const { doc, schema } = view.state
  const end = head ?? doc.content.size - 1
  const $end = doc.resolve(end)
  if (!$end.parent.inlineContent) {
    // Footnotes have no text in rich text. A line below one is added only if something was typed.
    const needsParagraph = caret.newLineIn && typed !== ''
    if (needsParagraph) view.dispatch(view.state.tr.insert(end, schema.node('paragraph')))
    putCaret(needsParagraph ? end + 1 : (Selection.findFrom($end, -1, true)?.head ?? end))
  } else if (caret.isAtStart) putCaret(end)
  else if (!caret.newLineIn) {
    // Stops at the end of the text block, so the comparison can't run into the next one.
    const text = textBetween(view, end, Math.min($end.end(), end + caret.gap.length + 1))
    const { presentLength, missing } = compareGap(caret, text)
    putCaret(end + presentLength)
    if (missing) view.dispatch(view.state.tr.insertText(missing))
  } else if (caret.newLineIn === 'text') {
    // Depth 1 is the outermost block, so the paragraph lands below a whole list, quote or table,
    // not inside it.
    const after = $end.after(1)
    view.dispatch(view.state.tr.insert(after, schema.node('paragraph')))
    putCaret(after + 1)
  } else {
    const next = caret.newLineIn === 'list' ? findLine(doc, $end.after()) : null
    const isItemEmpty = next?.node.content.size === 0
    putCaret(isItemEmpty ? next.start : $end.end())
    if (!isItemEmpty) pressKey(view.dom, 'Enter')
  }
}

function findLine(doc: Node, from: number): { node: Node; start: number } | null {
  let found: { node: Node; start: number } | null = null
  doc.nodesBetween(from, doc.content.size, (node, position) => {
    // `nodesBetween` also visits parents that begin before `from`, hence the position check.
    // Adding 1 steps inside the block.
    if (!found && node.isTextblock && position >= from) found = { node, start: position + 1 }
    return !found
  })
  return found
}

/** Simulates typing: '\n' presses Enter and '\b' presses Backspace. */
function typeText({ kind, view }: MountedEditor, text: string): void {
  // Keeps each control character as its own part: "ab\n\bc" becomes "ab", "\n", "\b", "c". Empty
  // text yields one empty part, which is not inserted.
  for (const part of text.split(/(?=[\n\b])|(?<=[\n\b])/)) {
    if (part === '\n') pressKey(kind === 'markdown' ? view.contentDOM : view.dom, 'Enter')
    else if (part !== '\b') {
      if (kind === 'markdown') insertInSource(view, part)
      else if (part) view.dispatch(view.state.tr.insertText(part))
    } else if (kind === 'markdown') pressKey(view.contentDOM, 'Backspace')
    else {
      const { $from, from, empty } = view.state.selection
      // The browser deletes single characters itself.
      if (empty && $from.parentOffset > 0) view.dispatch(view.state.tr.delete(from - 1, from))
      else pressKey(view.dom, 'Backspace')
    }
  }
}

/**
 * Browsers perform no default action for synthetic keys, so this only has an effect where the
 * editor's own handlers react to it.
 */
function pressKey(element: HTMLElement, key: 'Enter' | 'Backspace'): void {
  element.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

/** The nearest position after the same letters, or after the longest matching end of them. */
function findCaretPosition({ letters, positions }: LetterPositions, caret: Caret): number | null {
  // Long endings are halved, short ones lose one letter at a time: 20 letters are tried as 20, 10,
  // 5, 4, 3, 2 and 1.
  for (let suffix = caret.letters; suffix; suffix = suffix.slice(suffix.length > 8 ? suffix.length >> 1 : 1)) {
    let nearestEnd = -1
    for (let start = letters.indexOf(suffix); start >= 0; start = letters.indexOf(suffix, start + 1)) {
      const distance = (end: number) => Math.abs(end - caret.count)
      // With matches ending at 2 and 10 and a `count` of 9, the one at 10 wins. On a tie, the
      // earlier match stays.
      if (nearestEnd < 0 || distance(start + suffix.length) < distance(nearestEnd)) nearestEnd = start + suffix.length
    }
    if (nearestEnd > 0) return (positions[nearestEnd - 1] ?? 0) - Number(caret.isAtStart)
  }
  return null
}

/** Finds spaces that the conversion dropped: at the end of a line, or next to another space. */
function compareGap({ gap, isBeforeSpace }: Caret, text: string): { presentLength: number; missing: string } {
  // Example: the gap is two spaces and the text is " x". One space is present and one is missing.
  // With `isBeforeSpace`, the remaining space is left after the caret, so both are missing.
  let presentLength = 0
  while (presentLength < gap.length && gap[presentLength] === text[presentLength] && text[presentLength] !== '\n')
    presentLength += 1
  // If only one space is left, it belongs after the caret.
  if (isBeforeSpace && text[presentLength] !== ' ' && text[presentLength - 1] === ' ') presentLength -= 1
  const rest = gap.slice(presentLength)
  // A remainder with anything but spaces, such as a line break, is not inserted.
  return { presentLength, missing: /^ *$/.test(rest) ? rest : '' }
}
