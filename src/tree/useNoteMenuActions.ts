/*
 * Builds the commands that pin, favourite, lock or convert a note from the tree's context menu. A
 * flag change goes to the server first and is then copied into the places that show the note: the
 * tree, the note list, its tab and the open editor. `toggleFlag` and `convert` throw on failure;
 * `attempt` is the wrapper that turns a failure into a toast and a reload.
 */
import { useMemo } from 'react'
import { api } from '@/api'
import type { ContentFormat, Flag, Note } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import { announceTreeChange } from './treeEvents'
import { messageOf, treeStore } from './treeStore'

export type NoteFlag = 'isPinned' | 'isFavorite' | 'isLocked'

/** The menu's entries that change a note itself, not its place. */
export function useNoteMenuActions() {
  const app = useAppActions()
  const getState = useAppSnapshot()

  return useMemo(() => {
    async function attempt(work: () => Promise<void>): Promise<void> {
      try {
        await work()
      } catch (error) {
        console.error('Knowledge tree context menu action failed:', error)
        // The failed work may have stopped between two steps, so notes and notebooks are reloaded
        // instead of being assumed unchanged.
        toast.error(messageOf(error, 'fixed.tree.actionFailed'))
        app.refreshNotes()
        void app.refreshNotebooks()
      }
    }

    async function toggleFlag(node: KnowledgeTreeNode, note: Note, flag: NoteFlag): Promise<void> {
      // Whatever isn't 1 counts as off: 1 becomes 0, while 0 or a missing flag becomes 1.
      const value: Flag = note[flag] === 1 ? 0 : 1
      const patch = { [flag]: value }
      try {
        await api.updateNote(note.id, patch)
      } catch (error) {
        // It will reach the server later, and shows until then as if it had.
        if ((error as { code?: string }).code !== 'OFFLINE_WRITE_QUEUED') throw error
        toast.info((error as Error).message)
      }
      // A lock isn't patched into the tree here, and it is the only flag that is passed on to the
      // tab.
      if (flag !== 'isLocked') treeStore.patchNode(node.id, patch)
      app.updateNoteInList({ id: note.id, ...patch })
      if (flag === 'isLocked') app.updateNoteTab({ id: note.id, isLocked: value })
      // Read after the request, since the user may have switched notes while it ran. The patch
      // must only reach the open note if it is still this one.
      const { activeNote } = getState()
      if (activeNote?.id === note.id) app.setActiveNote({ ...activeNote, ...patch })
      app.refreshNotes()
    }

    async function convert(note: Note): Promise<void> {
      const targetFormat: ContentFormat = note.contentFormat === 'markdown' ? 'tiptap-json' : 'markdown'
      const format = t(targetFormat === 'markdown' ? 'fixed.tree.convert.markdown' : 'fixed.tree.convert.richText')
      const agreed = await showConfirmDialog({
        title: t('fixed.tree.convert.title', { format }),
        description: t('fixed.tree.convert.description'),
        confirmText: t('fixed.tree.convert.confirm'),
      })
      if (!agreed) return
      if (getState().activeNote?.id === note.id) {
        // The editor holds the latest text.
        announce('sorna:request-note-format-conversion', { noteId: note.id, targetFormat })
        return
      }
      const { convertNoteText } = await import('@/notes/convertNote')
      const converted = await convertNoteText(note, targetFormat)
      if (!converted) return
      // Sends the version of the note that was converted. `syncToYjs` is only added for Markdown;
      // spreading `false` adds nothing.
      const saved = await api.updateNoteConfirmed(note.id, {
        ...converted,
        version: note.version,
        ...(targetFormat === 'markdown' && { syncToYjs: true }),
      })
      const { id, contentText, contentFormat, updatedAt, version } = saved
      app.updateNoteInList({ id, contentText, contentFormat, updatedAt, version })
      app.updateNoteTab({ id, contentFormat, updatedAt })
      toast.success(t('fixed.tree.convert.done', { format }))
      announceTreeChange('note-format-converted', { noteId: id })
      app.refreshNotes()
    }

    return { attempt, toggleFlag, convert }
  }, [app, getState])
}
