import type { EditorView as SourceView } from '@codemirror/view'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { MountedEditor } from '@/editor/focusedEditor'
import { mapTextOffset } from '@/editor/titleDraft'
import type { HiddenInput } from './hiddenInput'
import { type Caret, hasLetters, type LetterPositions, listMark, read, type TitleCaret, textBetween } from './readCaret'

/** Restores the caret in the new editor and inserts the text typed in the meantime. */
export function resumeTyping(
  editor: MountedEditor,
  caret: Caret | TitleCaret,
  standIn: Pick<HiddenInput, 'read' | 'hasFocus'>,
): void {
  const typed = standIn.read()
  const isHere = standIn.hasFocus()
  if (!isHere && !typed) return
  if ('value' in caret) {
    if (isHere) editor.title?.input.current?.focus()
    goOnInTitle(editor, caret, typed)
    return
  }
  if (isHere) editor.view.focus()
  const place = findPlace(read(editor), caret)
  if (editor.kind === 'markdown') goOnInSource(editor.view, place, caret)
  else goOnInRichText(editor, place, caret, typed)
  type(editor, typed)
}

function goOnInTitle(editor: MountedEditor, { value, at }: TitleCaret, text: string): void {
  const title = editor.title?.input.current
  if (!title) return
  const [typed = '', ...lines] = text.split('\n')
  const taken = typed.lastIndexOf('\b') + 1
  const caret = mapTextOffset(value, at, title.value)
  title.setSelectionRange(caret, caret)
  if (typed) {
    title.setRangeText(typed.slice(taken), Math.max(0, caret - taken), caret, 'end')
    title.dispatchEvent(new Event('input', { bubbles: true }))
  }
  if (lines.length === 0) return
  press(title, 'Enter')
  type(editor, lines.join('\n'))
}

function goOnInSource(view: SourceView, place: number | null, caret: Caret): void {
  const { doc } = view.state
  const end = place ?? doc.length
  const goTo = (anchor: number) => view.dispatch({ selection: { anchor }, scrollIntoView: true })
  if (caret.isAtStart) {
    goTo(end)
    return
  }
  if (!caret.newLineIn) {
    const { there, missing } = compareGap(caret, doc.sliceString(end, end + caret.gap.length + 1))
    goTo(end + there)
    insertInSource(view, missing)
    return
  }
  let line = doc.lineAt(end)
  const readBelow = () => (line.number < doc.lines ? doc.line(line.number + 1) : null)
  if (caret.newLineIn === 'list') {
    const below = readBelow()
    const isThere = below && listMark.test(below.text) && !below.text.replace(listMark, '').trim()
    goTo((isThere ? below : line).to)
    if (!isThere) press(view.contentDOM, 'Enter')
    else if (!below.text.endsWith(' ')) insertInSource(view, ' ')
    return
  }
  if (caret.newLineIn === 'text') {
    // Skip the closing line of tables and code blocks.
    for (let below = readBelow(); below?.text.trim() && !hasLetters(below.text); below = readBelow()) line = below
  }
  goTo(line.to)
  insertInSource(view, caret.newLineIn === 'code' ? '\n' : '\n\n')
}

function insertInSource(view: SourceView, text: string): void {
  if (text) view.dispatch(view.state.replaceSelection(text), { userEvent: 'input.type' })
}

type RichTextEditor = Extract<MountedEditor, { kind: 'tiptap' }>

function goOnInRichText({ view, putCaret }: RichTextEditor, place: number | null, caret: Caret, typed: string): void {
  const { doc, schema } = view.state
  const end = place ?? doc.content.size - 1
  const $end = doc.resolve(end)
  if (!$end.parent.inlineContent) {
    // Footnotes have no text in rich text. A line below one is added only if something was typed.
    const isBegun = caret.newLineIn && typed !== ''
    if (isBegun) view.dispatch(view.state.tr.insert(end, schema.node('paragraph')))
    putCaret(isBegun ? end + 1 : (Selection.findFrom($end, -1, true)?.head ?? end))
  } else if (caret.isAtStart) putCaret(end)
  else if (!caret.newLineIn) {
    const text = textBetween(view, end, Math.min($end.end(), end + caret.gap.length + 1))
    const { there, missing } = compareGap(caret, text)
    putCaret(end + there)
    if (missing) view.dispatch(view.state.tr.insertText(missing))
  } else if (caret.newLineIn === 'text') {
    const after = $end.after(1)
    view.dispatch(view.state.tr.insert(after, schema.node('paragraph')))
    putCaret(after + 1)
  } else {
    const next = caret.newLineIn === 'list' ? findLine(doc, $end.after()) : null
    const isThere = next?.node.content.size === 0
    putCaret(isThere ? next.start : $end.end())
    if (!isThere) press(view.dom, 'Enter')
  }
}

function findLine(doc: Node, from: number): { node: Node; start: number } | null {
  let found: { node: Node; start: number } | null = null
  doc.nodesBetween(from, doc.content.size, (node, position) => {
    if (!found && node.isTextblock && position >= from) found = { node, start: position + 1 }
    return !found
  })
  return found
}

/** Simulates typing: '\n' presses Enter and '\b' presses Backspace. */
function type({ kind, view }: MountedEditor, text: string): void {
  for (const part of text.split(/(?=[\n\b])|(?<=[\n\b])/)) {
    if (part === '\n') press(kind === 'markdown' ? view.contentDOM : view.dom, 'Enter')
    else if (part !== '\b') {
      if (kind === 'markdown') insertInSource(view, part)
      else if (part) view.dispatch(view.state.tr.insertText(part))
    } else if (kind === 'markdown') press(view.contentDOM, 'Backspace')
    else {
      const { $from, from, empty } = view.state.selection
      // The browser deletes single characters itself.
      if (empty && $from.parentOffset > 0) view.dispatch(view.state.tr.delete(from - 1, from))
      else press(view.dom, 'Backspace')
    }
  }
}

function press(element: HTMLElement, key: 'Enter' | 'Backspace'): void {
  element.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

/** The nearest position after the same letters, or after the longest matching end of them. */
function findPlace({ letters, places }: LetterPositions, caret: Caret): number | null {
  for (let sought = caret.letters; sought; sought = sought.slice(sought.length > 8 ? sought.length >> 1 : 1)) {
    let found = -1
    for (let at = letters.indexOf(sought); at >= 0; at = letters.indexOf(sought, at + 1)) {
      const distance = (end: number) => Math.abs(end - caret.count)
      if (found < 0 || distance(at + sought.length) < distance(found)) found = at + sought.length
    }
    if (found > 0) return (places[found - 1] ?? 0) - Number(caret.isAtStart)
  }
  return null
}

/** Finds spaces that the conversion dropped: at the end of a line, or next to another space. */
function compareGap({ gap, isBeforeSpace }: Caret, text: string): { there: number; missing: string } {
  let there = 0
  while (there < gap.length && gap[there] === text[there] && text[there] !== '\n') there += 1
  // If only one space is left, it belongs after the caret.
  if (isBeforeSpace && text[there] !== ' ' && text[there - 1] === ' ') there -= 1
  const rest = gap.slice(there)
  return { there, missing: /^ *$/.test(rest) ? rest : '' }
}
