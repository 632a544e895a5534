/*
 * Switches a note between Markdown and rich text once the user agrees. A note open in a pane is
 * left to its editor, which is told by an event; otherwise the note is converted and saved here
 * and then updated on the page. Only the first of the given notes is used.
 */
import { ArrowLeftRight } from 'lucide-react'
import { api } from '@/api'
import type { ContentFormat, Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { findPane } from '@/shell/store'
import type { NoteCommand } from './command'
import { updateNoteOnPage } from './updateNoteOnPage'

export const convertFormat: NoteCommand = {
  id: 'convert_format',
  label: ([note]) => t(isMarkdown(note) ? 'tree.menu.toRichText' : 'tree.menu.toMarkdown'),
  icon: () => <ArrowLeftRight />,
  isOffered: ([note]) => (note?.isLocked ? 'disabled' : note !== undefined),
  async run(context, [listedNote]) {
    if (!listedNote) return
    // A note without a format counts as rich text and becomes Markdown.
    const targetFormat: ContentFormat = isMarkdown(listedNote) ? 'tiptap-json' : 'markdown'
    const format = t(targetFormat === 'markdown' ? 'tree.convert.markdown' : 'tree.convert.richText')
    const isAgreed = await showConfirmDialog({
      title: t('tree.convert.title', { format }),
      description: t('tree.convert.description'),
      confirmText: t('tree.convert.confirm'),
    })
    if (!isAgreed) return
    // The state is read after the dialog has closed, so a note opened meanwhile is noticed.
    if (findPane(context.getState(), listedNote.id)) {
      // The open editor has the latest text, so it does the conversion.
      announce('sorna:request-note-format-conversion', { noteId: listedNote.id, targetFormat })
      return
    }
    try {
      // List rows lack `content`, so for them the whole note is fetched first.
      const note: Note = 'content' in listedNote ? listedNote : await api.getNote(listedNote.id)
      const { convertNoteText } = await import('../convertNote')
      const converted = await convertNoteText(note, targetFormat)
      // Without a result nothing is saved, and no message appears.
      if (!converted) return
      // Sends the version that the converted text was based on.
      const saved = await api.updateNoteConfirmed(note.id, {
        ...converted,
        version: note.version,
        ...(targetFormat === 'markdown' && { syncToYjs: true }),
      })
      const { id, contentText, contentFormat, updatedAt, version } = saved
      updateNoteOnPage(context, { id, contentText, contentFormat, updatedAt, version })
      toast.success(t('tree.convert.done', { format }))
      announce('sorna:knowledge-tree-changed', { reason: 'note-format-converted', noteId: id })
      context.app.refreshNotes()
    } catch (error) {
      console.error('[notes] converting a note failed:', error)
      toast.error(messageOf(error, t('tree.actionFailed')))
    }
  },
}

/**
 * Accepts `undefined`, so `label` also works for an empty selection.
 */
const isMarkdown = (note: { contentFormat?: ContentFormat } | undefined) => note?.contentFormat === 'markdown'
