/*
 * Connects an editor to application-wide commands and to the desktop menu for as long as it is
 * mounted. Format commands arrive as events and are applied if this editor is writable and is the
 * command's target. In the other direction, editor events schedule a report of the active formats,
 * which is sent if it differs from the last one. The cleanup stops both directions and clears the
 * reported formats.
 */
import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { useEffect } from 'react'
import { on } from '@/lib/events'
import { registerCaretRestorer } from '@/lib/focusAgain'
import { isDesktopApp, sendDesktopFormatState } from '@/platform/desktopBridge'
import type { FormatAction } from '@/shell/shortcuts'
import type { TitleHandle } from '@/ui/TitleField'
import { toggleHeadingSmart } from '../commands/toggleHeading'
import type { EditorSession } from '../editorSession'
import { isEditCommandTarget, markEditorFocused, notifyEditorChanged, registerEditor } from '../focusedEditor'
import { isEditorWritable } from '../isEditorWritable'

const reportDelay = 100

/** Registers the editor for the application's commands, and reports its formats to the desktop app's menu. */
export function useFormatEvents(editor: Editor | null, session: EditorSession, title: TitleHandle): void {
  useEffect(() => {
    if (!editor) return
    const { view } = editor
    const unregisterEditor = registerEditor(editor, {
      kind: 'tiptap',
      root: view.dom,
      title,
      view,
      putCaret: (position) => editor.chain().setTextSelection(position).scrollIntoView().run(),
      // Reads the note when asked, so that a change of the session's note is seen without
      // registering the editor again.
      get noteId() {
        return session.getNote().id
      },
    })
    registerCaretRestorer(view.dom, () => view.focus())
    const onFocus = () => markEditorFocused(editor)
    const onChange = ({ transaction }: { transaction: Transaction }) => transaction.docChanged && notifyEditorChanged()
    editor.on('focus', onFocus)
    editor.on('transaction', onChange)
    const stopFormatCommands = on('sorna:format', (action) => {
      if (action && isEditorWritable(editor) && isEditCommandTarget(editor)) applyFormat(editor, action)
    })
    const stopReporting = reportFormats(editor)
    return () => {
      unregisterEditor()
      editor.off('focus', onFocus)
      editor.off('transaction', onChange)
      stopFormatCommands()
      stopReporting()
    }
  }, [editor, session, title])
}

/**
 * A mark takes precedence over a node, and a mark outside the list does nothing. A heading without
 * a level is ignored as well.
 */
function applyFormat(editor: Editor, { mark, node, level }: FormatAction): void {
  if (mark) {
    if (['bold', 'italic', 'underline', 'strike', 'code'].includes(mark)) editor.chain().focus().toggleMark(mark).run()
  } else if (node === 'heading' && level) toggleHeadingSmart(editor, level)
  else if (node === 'paragraph') editor.chain().focus().setParagraph().run()
}

function reportFormats(editor: Editor): () => void {
  if (!isDesktopApp()) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSent = ''

  function report(): void {
    // Reset before any return, as `schedule` starts no timer while this is set.
    timer = undefined
    if (editor.isDestroyed) return
    const formats = getActiveFormats(editor)
    // One digit per format in a fixed order, five marks, six headings and the paragraph: bold text
    // in a level 2 heading gives "100000100000".
    const signature = Object.values(formats).map(Number).join('')
    if (signature === lastSent) return
    lastSent = signature
    sendDesktopFormatState(formats)
  }

  function schedule(): void {
    // A pending timer is kept, not restarted, so continuous typing still gives a report about
    // every 100 ms.
    timer ??= setTimeout(report, reportDelay)
  }

  function clearReport(): void {
    clearTimeout(timer)
    timer = undefined
    // With the signature reset, the next focus sends the formats again even if they are the same
    // as before the blur.
    lastSent = ''
    sendDesktopFormatState(null)
  }

  editor.on('selectionUpdate', schedule)
  editor.on('transaction', schedule)
  editor.on('focus', schedule)
  editor.on('blur', clearReport)
  schedule()
  return () => {
    editor.off('selectionUpdate', schedule)
    editor.off('transaction', schedule)
    editor.off('focus', schedule)
    editor.off('blur', clearReport)
    clearReport()
  }
}

function getActiveFormats(editor: Editor): Record<string, boolean> {
  const marks = ['bold', 'italic', 'underline', 'strike', 'code'].map((mark) => [mark, editor.isActive(mark)] as const)
  const headings = [1, 2, 3, 4, 5, 6].map(
    (level) => [`heading${level}`, editor.isActive('heading', { level })] as const,
  )
  return Object.fromEntries([...marks, ...headings, ['paragraph', editor.isActive('paragraph')]])
}
