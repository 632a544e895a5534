import type { EditorView as RichTextView } from '@tiptap/pm/view'
import { type MountedEditor, mountedEditors, subscribeEditors } from '@/editor/focusedEditor'
import { hearTyping, takeTyping } from '@/notes/writingStart'

/*
 * A note that somebody else gives another format gets another editor here. Whoever writes in it writes on, at the same
 * word. Only letters and digits are compared, since formats write everything else in their own ways.
 */

/** How long a new editor may take to load. */
const editorTimeout = 10_000
const lettersCompared = 40

interface Reading {
  /** Letters and digits alone. */
  letters: string
  /** Where each of them stands in the editor. */
  places: number[]
}

interface Caret {
  letters: string
  /** How many letters stand before it. */
  count: number
  /** What stands between its last letter and the caret, as a rule a space. */
  gap: string
  /** Whoever writes between two words has a space behind the caret, too. */
  isBeforeSpace: boolean
}

/** Before the editor goes, if the keyboard is in it. */
export function carryCaret(noteId: string): void {
  const isOwn = (editor: MountedEditor) => editor.noteId === noteId
  const left = mountedEditors().find((editor) => isOwn(editor) && editor.root.contains(document.activeElement))
  if (!left) return
  const caret = readCaret(left)
  hearTyping()
  const arrive = () => {
    const next = mountedEditors().find((editor) => isOwn(editor) && editor.root !== left.root)
    if (!next) return
    stop()
    // Once it has its text and takes keys.
    requestAnimationFrame(() => void writeOn(next, caret))
  }
  const end = subscribeEditors(arrive)
  const timer = setTimeout(() => stop(), editorTimeout)
  function stop(): void {
    clearTimeout(timer)
    end()
  }
}

function readCaret(editor: MountedEditor): Caret {
  const { letters, places } = read(editor)
  const { state } = editor.view
  const head = 'main' in state.selection ? state.selection.main.head : state.selection.head
  const after = places.findIndex((place) => place > head)
  const count = after === -1 ? places.length : after
  const last = places[count - 1] ?? head
  const isMarkdown = editor.kind === 'markdown'
  const gap = isMarkdown ? editor.view.state.sliceDoc(last, head) : textBetween(editor.view, last, head)
  const next = isMarkdown ? editor.view.state.sliceDoc(head, head + 1) : textInLine(editor.view, head, 1)
  const isBeforeSpace = next === ' '
  return { letters: letters.slice(Math.max(0, count - lettersCompared), count), count, gap, isBeforeSpace }
}

function read(editor: MountedEditor): Reading {
  const places: number[] = []
  let letters = ''
  function add(text: string, start: number): void {
    for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}]/gu)) {
      letters += letter
      for (let unit = 0; unit < letter.length; unit += 1) places.push(start + index + letter.length)
    }
  }
  if (editor.kind === 'markdown') add(editor.view.state.doc.toString(), 0)
  else {
    editor.view.state.doc.descendants((node, position) => {
      if (node.text) add(node.text, position)
    })
  }
  return { letters, places }
}

async function writeOn(editor: MountedEditor, caret: Caret): Promise<void> {
  const { TextSelection } = await import('@tiptap/pm/state')
  const text = takeTyping()
  const place = findPlace(read(editor), caret)
  if (editor.kind === 'markdown') {
    const { view } = editor
    const end = place ?? view.state.doc.length
    const { there, missing } = compareGap(caret, view.state.sliceDoc(end, end + caret.gap.length + 1))
    view.focus()
    view.dispatch({ selection: { anchor: end + there }, scrollIntoView: true })
    if (missing + text) view.dispatch(view.state.replaceSelection(missing + text), { userEvent: 'input.type' })
    return
  }
  const { view } = editor
  const end = place ?? view.state.doc.content.size - 1
  const { there, missing } = compareGap(caret, textInLine(view, end, caret.gap.length + 1))
  view.focus()
  const selection = TextSelection.create(view.state.doc, end + there)
  view.dispatch(view.state.tr.setSelection(selection).scrollIntoView())
  const lines = (missing + text).split('\n')
  lines.forEach((line, index) => {
    if (index > 0) {
      view.dom.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
    }
    if (line) view.dispatch(view.state.tr.insertText(line))
  })
}

/** The nearest place behind the same letters, or behind as many of them as are there. */
function findPlace({ letters, places }: Reading, caret: Caret): number | null {
  for (let sought = caret.letters; sought; sought = sought.slice(sought.length > 8 ? sought.length >> 1 : 1)) {
    let found = -1
    for (let at = letters.indexOf(sought); at !== -1; at = letters.indexOf(sought, at + 1)) {
      const distance = (end: number) => Math.abs(end - caret.count)
      if (found < 0 || distance(at + sought.length) < distance(found)) found = at + sought.length
    }
    if (found > 0) return places[found - 1] ?? null
  }
  return null
}

function textBetween({ state }: RichTextView, from: number, to: number): string {
  return state.doc.textBetween(from, to, undefined, '\uFFFC')
}

const textInLine = (view: RichTextView, from: number, length: number) =>
  textBetween(view, from, Math.min(view.state.doc.resolve(from).end(), from + length))

/** A space that was just typed gets lost on the way into the other format, at the end of a line and beside another one. */
function compareGap({ gap, isBeforeSpace }: Caret, text: string): { there: number; missing: string } {
  let there = 0
  while (there < gap.length && gap[there] === text[there] && text[there] !== '\n') there += 1
  // The only one left stands behind the caret.
  if (isBeforeSpace && text[there] !== ' ' && text[there - 1] === ' ') there -= 1
  const rest = gap.slice(there)
  return { there, missing: /^ *$/.test(rest) ? rest : '' }
}
