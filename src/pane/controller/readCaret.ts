import type { EditorView as SourceView } from '@codemirror/view'
import type { EditorView as RichTextView } from '@tiptap/pm/view'
import type { MountedEditor } from '@/editor/focusedEditor'

/*
 * Where somebody writes in a note, told so that the place is found again in the note's other format. Only letters and
 * digits are compared, since formats write everything else in their own ways.
 */

export interface LetterPositions {
  /** Letters and digits alone. */
  letters: string
  /** Where each of them ends in the editor. */
  places: number[]
}

type Surroundings = 'text' | 'list' | 'code'

export interface TitleCaret {
  value: string
  at: number
}

export interface Caret {
  letters: string
  /** How many letters stand before it. */
  count: number
  /** The letters are those before the caret and the one behind it, with which its line begins. */
  isAtStart: boolean
  /** Its line has no letters, and may not come along: then another one is begun, which belongs to this. */
  newLineIn: Surroundings | null
  /** What stands between its last letter and the caret, as a rule a space. */
  gap: string
  /** Whoever writes between two words has a space behind the caret, too. */
  isBeforeSpace: boolean
}

const lettersCompared = 40
/** Entries of lists begin with it. */
export const listMark = /^[ \t>]*(?:[-*+]|\d+[.)])(?:[ \t]+\[[ xX]\])?(?=[ \t]|$)/
/** Numbers of a list's entries, and the marks by which blocks are known, are no text in the other format. */
const sourceAlone = /^[ \t>]*\d+[.)](?=\s)|\^blk_[\w-]+$/gm

export function readCaret(editor: MountedEditor): Caret {
  const { letters, places } = read(editor)
  const { head, before, after, surroundings } =
    editor.kind === 'markdown' ? readSource(editor.view) : readLine(editor.view)
  const next = places.findIndex((place) => place > head)
  const count = next < 0 ? places.length : next
  const last = places[count - 1] ?? head
  const isLineBegun = hasLetters(before)
  const isAtStart = !isLineBegun && hasLetters(after)
  const end = count + Number(isAtStart)
  return {
    letters: letters.slice(Math.max(0, end - lettersCompared), end),
    count: end,
    isAtStart,
    newLineIn: isLineBegun || isAtStart ? null : surroundings,
    gap: editor.kind === 'markdown' ? editor.view.state.sliceDoc(last, head) : textBetween(editor.view, last, head),
    isBeforeSpace: after.startsWith(' '),
  }
}

interface Line {
  head: number
  /** What stands in it before the caret, and behind. */
  before: string
  after: string
  /** null: in a table, where a new line would be none. */
  surroundings: Surroundings | null
}

function readSource({ state }: SourceView): Line {
  const { head } = state.selection.main
  const { from, to } = state.doc.lineAt(head)
  const before = state.sliceDoc(from, head)
  const surroundings = isInFence(state.sliceDoc(0, from)) ? 'code' : listMark.test(before) ? 'list' : 'text'
  return { head, before, after: state.sliceDoc(head, to), surroundings }
}

const isInFence = (before: string) => (before.match(/^[ \t>]*(?:```|~~~)/gm)?.length ?? 0) % 2 === 1

function readLine(view: RichTextView): Line {
  const { $head, head } = view.state.selection
  const around = Array.from({ length: $head.depth + 1 }, (_, depth) => $head.node(depth).type)
  const isInTable = around.some(({ spec }) => spec.tableRole)
  const isInList = around.some(({ name }) => /item$/i.test(name))
  const [before = ''] = textBetween(view, $head.start(), head).split('\n').slice(-1)
  const [after = ''] = textBetween(view, head, $head.end()).split('\n')
  const surroundings = $head.parent.type.spec.code ? 'code' : isInTable ? null : isInList ? 'list' : 'text'
  return { head, before, after, surroundings }
}

export const hasLetters = (line: string) => /[\p{L}\p{N}]/u.test(line.replace(listMark, ''))

export function read(editor: MountedEditor): LetterPositions {
  const places: number[] = []
  let letters = ''
  function add(text: string, start: number): void {
    for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}]/gu)) {
      letters += letter
      for (let unit = 0; unit < letter.length; unit += 1) places.push(start + index + letter.length)
    }
  }
  if (editor.kind === 'markdown') {
    const text = editor.view.state.doc.toString()
    add(
      text.replace(sourceAlone, (mark) => ' '.repeat(mark.length)),
      0,
    )
  } else {
    editor.view.state.doc.descendants((node, position) => {
      if (node.text) add(node.text, position)
      // Markdown has their words in the text.
      else if (node.type.name.startsWith('footnote')) {
        const { identifier = '', content = '' } = node.attrs
        const words = (identifier + content).replace(/[^\p{L}\p{N}]/gu, '')
        letters += words
        for (let unit = 0; unit < words.length; unit += 1) places.push(position + 1)
      }
    })
  }
  return { letters, places }
}

export function textBetween({ state }: RichTextView, from: number, to: number): string {
  return state.doc.textBetween(from, to, undefined, ({ type }) => (type.name === 'hardBreak' ? '\n' : '\uFFFC'))
}
