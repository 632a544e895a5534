import type { EditorView as SourceView } from '@codemirror/view'
import type { EditorView as RichTextView } from '@tiptap/pm/view'
import type { MountedEditor } from '@/editor/focusedEditor'

/*
 * Describes the caret position so that it can be found again after the note is converted to another format. Compares
 * only letters and digits, since each format writes everything else differently.
 */

export interface LetterPositions {
  /** The text reduced to letters and digits. */
  letters: string
  /** The editor position after each of these characters. */
  positions: number[]
}

type LineKind = 'text' | 'list' | 'code'

export interface TitleCaret {
  value: string
  at: number
}

export interface Caret {
  letters: string
  /** Number of letters and digits up to the caret; includes the one after it if `isAtStart`. */
  count: number
  /** The caret is at the start of its line. `letters` then ends with the first letter after the caret. */
  isAtStart: boolean
  /** Set if the caret's line is empty. Such a line may get lost in the conversion and is then inserted again. */
  newLineIn: LineKind | null
  /** The text between the last letter and the caret, usually a space. */
  gap: string
  /** The caret is followed by a space, as between two words. */
  isBeforeSpace: boolean
}

const maxComparedLetters = 40
/** The marker of a Markdown list item, with its checkbox. */
export const listMarker = /^[ \t>]*(?:[-*+]|\d+[.)])(?:[ \t]+\[[ xX]\])?(?=[ \t]|$)/
/** List numbers and block ids, which are text only in Markdown. */
const markdownOnlyText = /^[ \t>]*\d+[.)](?=\s)|\^blk_[\w-]+$/gm

export function readCaret(editor: MountedEditor): Caret {
  const { letters, positions } = readLetters(editor)
  const { head, before, after, lineKind } =
    editor.kind === 'markdown' ? readSourceLine(editor.view) : readRichTextLine(editor.view)
  const next = positions.findIndex((position) => position > head)
  const count = next < 0 ? positions.length : next
  const start = positions[count - 1] ?? head
  const hasTextBefore = hasLetters(before)
  const isAtStart = !hasTextBefore && hasLetters(after)
  const end = count + Number(isAtStart)
  return {
    letters: letters.slice(Math.max(0, end - maxComparedLetters), end),
    count: end,
    isAtStart,
    newLineIn: hasTextBefore || isAtStart ? null : lineKind,
    gap: editor.kind === 'markdown' ? editor.view.state.sliceDoc(start, head) : textBetween(editor.view, start, head),
    isBeforeSpace: after.startsWith(' '),
  }
}

interface Line {
  head: number
  /** The text of the line before and after the caret. */
  before: string
  after: string
  /** null in tables, where no line can be inserted. */
  lineKind: LineKind | null
}

function readSourceLine({ state }: SourceView): Line {
  const { head } = state.selection.main
  const { from, to } = state.doc.lineAt(head)
  const before = state.sliceDoc(from, head)
  const lineKind = isInFence(state.sliceDoc(0, from)) ? 'code' : listMarker.test(before) ? 'list' : 'text'
  return { head, before, after: state.sliceDoc(head, to), lineKind }
}

const isInFence = (before: string) => (before.match(/^[ \t>]*(?:```|~~~)/gm)?.length ?? 0) % 2 === 1

function readRichTextLine(view: RichTextView): Line {
  const { $head, head } = view.state.selection
  const ancestorTypes = Array.from({ length: $head.depth + 1 }, (_, depth) => $head.node(depth).type)
  const isInTable = ancestorTypes.some(({ spec }) => spec.tableRole)
  const isInList = ancestorTypes.some(({ name }) => /item$/i.test(name))
  const [before = ''] = textBetween(view, $head.start(), head).split('\n').slice(-1)
  const [after = ''] = textBetween(view, head, $head.end()).split('\n')
  const lineKind = $head.parent.type.spec.code ? 'code' : isInTable ? null : isInList ? 'list' : 'text'
  return { head, before, after, lineKind }
}

export const hasLetters = (line: string) => /[\p{L}\p{N}]/u.test(line.replace(listMarker, ''))

export function readLetters(editor: MountedEditor): LetterPositions {
  const positions: number[] = []
  let letters = ''
  function add(text: string, start: number): void {
    for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}]/gu)) {
      letters += letter
      for (let unit = 0; unit < letter.length; unit += 1) positions.push(start + index + letter.length)
    }
  }
  if (editor.kind === 'markdown') {
    const text = editor.view.state.doc.toString()
    add(
      text.replace(markdownOnlyText, (match) => ' '.repeat(match.length)),
      0,
    )
  } else {
    editor.view.state.doc.descendants((node, position) => {
      if (node.text) add(node.text, position)
      // In Markdown, footnotes are part of the text.
      else if (node.type.name.startsWith('footnote')) {
        const { identifier = '', content = '' } = node.attrs
        const footnoteLetters = (identifier + content).replace(/[^\p{L}\p{N}]/gu, '')
        letters += footnoteLetters
        for (let unit = 0; unit < footnoteLetters.length; unit += 1) positions.push(position + 1)
      }
    })
  }
  return { letters, positions }
}

export function textBetween({ state }: RichTextView, from: number, to: number): string {
  return state.doc.textBetween(from, to, undefined, ({ type }) => (type.name === 'hardBreak' ? '\n' : '\uFFFC'))
}
