import { type Editor, Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { NodeSelection, Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { watchTabIndentation } from '@/lib/watchTabIndentation'
import { detectShortcutPlatform, isApplicationKey } from '@/shell/shortcuts'
import { toggleCodeBlockMerged } from '../commands/insertBlocks'
import type { EditorSession } from '../editorSession'
import { editLink } from '../links'
import { findListItem, liftListItem, moveListItem } from '../moveListItem'
import { leaveSelectedNode } from './typeAfterSelectedNode'

/** In ms. After this time, ProseMirror has finished handling a click into the text. */
const focusDelay = 1000
const codeIndent = '  '

/** The editor's own key bindings. They take precedence over those of all other extensions. */
export function createKeyboardExtension(session: EditorSession) {
  return Extension.create({
    name: 'sornaKeyboard',
    priority: 2000,

    addKeyboardShortcuts() {
      return {
        Backspace: ({ editor }) => leaveIndentOrHeading(editor),
        Delete: ({ editor }) => isAboveFootnotes(editor),
        Tab: ({ editor }) => indentByKey(editor, 1),
        'Shift-Tab': ({ editor }) => indentByKey(editor, -1),
        Enter: ({ editor }) =>
          insertBreakAfterImage(editor.view) ||
          insertCodeBlockNewline(editor.view) ||
          splitBehindInlineNode(editor) ||
          splitListItem(editor),
        'Shift-Enter': ({ editor }) => insertBreakAfterImage(editor.view) || insertCodeBlockNewline(editor.view),
        'Mod-Alt-c'({ editor }) {
          if (editor.isEditable) toggleCodeBlockMerged(session)
          return editor.isEditable
        },
        'Mod-k'({ editor }) {
          if (editor.isEditable) void editLink(session)
          return editor.isEditable
        },
        'Mod-s'() {
          session.saveNow()
          return true
        },
        // Tiptap's own bindings go to the edge of the block, and Ctrl+K would then delete another line.
        ...(detectShortcutPlatform() === 'macos' && {
          'Ctrl-a': ({ editor }) => goToHardLineEdge(editor.view, -1),
          'Ctrl-e': ({ editor }) => goToHardLineEdge(editor.view, 1),
        }),
      }
    },

    addProseMirrorPlugins() {
      let isIndenting = false
      let focusedAt = 0
      const watchTab = (view: EditorView) => watchTabIndentation(view.dom, (next) => (isIndenting = next))
      return [
        new Plugin({
          view: (view) => ({ destroy: watchTab(view) }),
          props: {
            handleDOMEvents: {
              focus() {
                focusedAt = Date.now()
                return false
              },
              // Handled before lists and tables, which bind Tab, too. Application shortcuts stop here: on layouts where
              // "/" is Shift+7, the shortcut for the help would also create a numbered list.
              keydown(view, event) {
                disableCaretWorkaround(view)
                if (goToNoteEdge(view, event)) return true
                if (Date.now() - focusedAt < focusDelay && goToLineEdge(view, event)) return true
                return event.key === 'Tab' ? !isIndenting : isApplicationKey(event)
              },
            },
          },
        }),
      ]
    },
  })
}

/**
 * Right after a click, ProseMirror treats a caret at the start of the document as a browser bug and restores the old
 * position. After a key press the new position is intended, so this turns the workaround off.
 */
function disableCaretWorkaround(view: EditorView): void {
  const { input } = view as EditorView & { input?: { lastFocus: number } }
  if (input) input.lastFocus = 0
}

/** Moves the caret to the start or end of the note. Browsers fail at tables, formulas and dividers there. */
function goToNoteEdge(view: EditorView, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, altKey, metaKey } = event
  const isMac = detectShortcutPlatform() === 'macos'
  const [start, end] = isMac ? ['ArrowUp', 'ArrowDown'] : ['Home', 'End']
  const isNoteEdgeKey = (key === start || key === end) && !altKey && metaKey === isMac && ctrlKey === !isMac
  const { doc, selection, tr } = view.state
  if (!isNoteEdgeKey || view.composing || (shiftKey && !(selection instanceof TextSelection))) return false
  const edge = key === start ? Selection.atStart(doc) : Selection.atEnd(doc)
  const next = shiftKey ? TextSelection.between(selection.$anchor, edge.$head) : edge
  view.dispatch(tr.setSelection(next).scrollIntoView())
  event.preventDefault()
  return true
}

/** Home and End right after a click: ProseMirror reads the selection late, and an update would restore the old one. */
function goToLineEdge(view: EditorView, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, altKey, metaKey } = event
  const selection = document.getSelection()
  const isExcluded = ctrlKey || altKey || metaKey || detectShortcutPlatform() === 'macos'
  const isEdge = (key === 'Home' || key === 'End') && !isExcluded
  if (!isEdge || !selection?.modify || !(view.state.selection instanceof TextSelection)) return false
  selection.modify(shiftKey ? 'extend' : 'move', key === 'Home' ? 'backward' : 'forward', 'lineboundary')
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  if (!anchorNode || !focusNode || !view.dom.contains(anchorNode) || !view.dom.contains(focusNode)) return false
  const { doc, tr } = view.state
  const anchor = doc.resolve(view.posAtDOM(anchorNode, anchorOffset))
  const head = doc.resolve(view.posAtDOM(focusNode, focusOffset))
  view.dispatch(tr.setSelection(TextSelection.between(anchor, head)).scrollIntoView())
  event.preventDefault()
  return true
}

/** Moves the caret to the start or end of its line, which may be wrapped. */
function goToHardLineEdge({ state, dispatch }: EditorView, direction: 1 | -1): boolean {
  const { parent, parentOffset } = state.selection.$head
  if (!parent.inlineContent) return false
  const leafText = ({ type }: Node) => (type.name === 'hardBreak' ? '\n' : ' ')
  const text = parent.textBetween(0, parent.content.size, null, leafText)
  const edge =
    direction < 0 ? text.slice(0, parentOffset).lastIndexOf('\n') + 1 : `${text}\n`.indexOf('\n', parentOffset)
  const caret = TextSelection.create(state.doc, state.selection.$head.start() + edge)
  dispatch(state.tr.setSelection(caret).scrollIntoView())
  return true
}

/** Backspace at the start of a block removes its indentation first, then turns a heading into a paragraph. */
function leaveIndentOrHeading(editor: Editor): boolean {
  const { empty, $from } = editor.state.selection
  if (!empty || !$from.parent.isTextblock || $from.parentOffset > 0) return false
  if ($from.parent.attrs.indent > 0) return editor.chain().focus().changeIndent(-1).run()
  const { paragraph } = editor.schema.nodes
  if ($from.parent.type.name !== 'heading' || !paragraph) return false
  editor.view.dispatch(editor.state.tr.setBlockType($from.before(), $from.after(), paragraph).scrollIntoView())
  return true
}

/** The caret is at the end of the text. Delete would remove the first footnote below it. */
function isAboveFootnotes({ state }: Editor): boolean {
  const { $from, empty } = state.selection
  if (!empty || $from.depth === 0) return false
  const end = $from.after(1)
  return end - $from.pos === $from.depth && state.doc.nodeAt(end)?.type.name === 'footnoteDefinition'
}

function indentByKey(editor: Editor, direction: 1 | -1): boolean {
  if (editor.isActive('table')) return false
  const { $from, $to } = editor.state.selection
  if ($from.parent.type.name === 'codeBlock' && $from.sameParent($to)) return indentCode(editor, direction)
  if (moveListItem(editor, direction) || findListItem(editor.state.selection)) return true
  return editor.chain().focus().changeIndent(direction).run()
}

/** Inserts two spaces at the caret, or indents all selected lines. */
function indentCode(editor: Editor, direction: 1 | -1): boolean {
  const { tr, selection } = editor.state
  const { $from, $to, empty } = selection
  const code = $from.parent
  const [from, to] = [$from.parentOffset, $to.parentOffset]
  if (direction > 0 && empty) return editor.commands.insertContent(codeIndent)
  if (empty) {
    const blanks = / {0,2}$/.exec(code.textBetween(Math.max(0, from - 2), from))?.[0].length ?? 0
    editor.view.dispatch(tr.delete($from.pos - blanks, $from.pos))
    return true
  }
  for (const { index, 0: line, 1: blanks = '' } of [...code.textContent.matchAll(/^( {0,2}).*/gm)].reverse()) {
    if (!line || index >= to || index + line.length < from) continue
    const start = $from.start() + index
    if (direction > 0) tr.insertText(codeIndent, start)
    else tr.delete(start, start + blanks.length)
  }
  editor.view.dispatch(tr.scrollIntoView())
  return true
}

/** Enter on a selected image starts a new line after it instead of replacing the image. */
function insertBreakAfterImage(view: EditorView): boolean {
  const { selection, schema, tr } = view.state
  const { hardBreak } = schema.nodes
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'image' || !hardBreak) return false
  tr.insert(selection.to, hardBreak.create())
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, selection.to + 1)).scrollIntoView())
  return true
}

/** Enter on a selected formula or footnote splits the item after it instead of replacing it. */
function splitBehindInlineNode(editor: Editor): boolean {
  const { selection } = editor.state
  if (!(selection instanceof NodeSelection) || !selection.node.isInline) return false
  leaveSelectedNode(editor.view)
  return splitListItem(editor) || editor.commands.splitBlock()
}

function insertCodeBlockNewline(view: EditorView): boolean {
  const { $from, $to } = view.state.selection
  if ($from.parent.type.name !== 'codeBlock' || $to.parent.type.name !== 'codeBlock') return false
  view.dispatch(view.state.tr.insertText('\n').scrollIntoView())
  view.focus()
  return true
}

function splitListItem(editor: Editor): boolean {
  const { selection } = editor.state
  const item = selection.empty && findListItem(selection)
  if (!item) return false
  const { childCount, textContent, firstChild, type } = item.node
  const isEmpty = childCount === 1 && !textContent && firstChild?.content.size === 0
  return isEmpty ? liftListItem(editor, item).run() : editor.chain().focus().splitListItem(type).run()
}
