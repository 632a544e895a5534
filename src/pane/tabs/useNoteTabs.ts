import { useMemo, useState } from 'react'
import { api } from '@/api'
import type { ContentFormat } from '@/api/records'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { rowOf } from '@/notes/createNote'
import { listOpenNotebooks } from '@/notes/lockedNotebooks'
import { useNoteLoader } from '@/notes/useNoteLoader'
import { setWritingStart } from '@/notes/writingStart'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { type NoteTab, useAppActions, useAppSnapshot } from '@/shell/store'
import { type DropMark, findNeighborTab, keepTabsBeside, moveTab, type TabText, textOfTab } from './tabList'
import { tabOfNote, useOpenTab } from './useOpenTab'

/** What people do with the open tabs. `isCreating`: a new note is on its way. */
export function useNoteTabs() {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const openTab = useOpenTab()
  const { cancelNoteLoad } = useNoteLoader()
  const [isCreating, setCreating] = useState(false)

  const actions = useMemo(() => {
    const tabs = () => getState().openNoteTabs
    const activeId = () => getState().activeNote?.id

    function leaveForNothing(): void {
      if (getState().noteLoadingState.pendingNoteId) cancelNoteLoad()
      if (!activeId()) return
      announce('sorna:before-note-switch')
      app.setActiveNote(null)
    }

    /** Of several tabs some stay; one of them takes the place of an open note that goes. */
    function keepOnly(kept: NoteTab[], heir: NoteTab): void {
      app.setNoteTabs(kept)
      if (!kept.some((tab) => tab.id === activeId())) openTab(heir)
    }

    async function create(contentFormat: ContentFormat, notebookId: string): Promise<void> {
      setCreating(true)
      try {
        const title = t('common.untitledNote')
        const note = await api.createNote({
          ...{ notebookId, title, contentFormat },
          ...(contentFormat === 'markdown' && { content: '', contentText: '' }),
        })
        setWritingStart(note.id, 'title')
        openTab(tabOfNote(note), { note })
        app.addNoteToList(rowOf(note))
        void app.refreshNotebooks()
        app.refreshNotes()
      } catch (error) {
        toast.error((error instanceof Error && error.message) || t('noteList.createFailed'))
      } finally {
        setCreating(false)
      }
    }

    return {
      open: (tab: NoteTab) => openTab(tab),
      close(id: string): void {
        const neighbor = findNeighborTab(tabs(), id)
        const { pendingNoteId } = getState().noteLoadingState
        app.closeNoteTab(id)
        if (id === activeId()) {
          if (neighbor) openTab(neighbor)
          else leaveForNothing()
        } else if (id === pendingNoteId) cancelNoteLoad()
      },
      closeOthers: (tab: NoteTab) => keepOnly([tab], tab),
      closeToRight: (tab: NoteTab) => keepOnly(keepTabsBeside(tabs(), tab.id, 'left'), tab),
      closeToLeft: (tab: NoteTab) => keepOnly(keepTabsBeside(tabs(), tab.id, 'right'), tab),
      closeAll(): void {
        app.clearNoteTabs()
        leaveForNothing()
      },
      move(id: string, mark: DropMark): void {
        const moved = moveTab(tabs(), id, mark)
        if (moved) app.setNoteTabs(moved)
      },
      togglePinned: (tab: NoteTab) => app.updateNoteTab({ id: tab.id, pinned: !tab.pinned }),
      async copy(kind: TabText, tab: NoteTab): Promise<void> {
        const text = textOfTab(kind, tab, t('editorTabs.noTitle'), getState().notebooks)
        if (await copyTextToClipboard(text)) toast.success(t('editorTabs.copySuccess'))
        else toast.error(t('editorTabs.copyFailed'))
      },
      create,
      /** Answers "ask" when only the user can say where the note goes. */
      createHere(contentFormat: ContentFormat): 'ask' | 'done' {
        const { activeNote, selectedNotebookId, notebooks } = getState()
        const open = listOpenNotebooks(notebooks)
        const target = [activeNote?.notebookId, selectedNotebookId].find((id) =>
          open.some((notebook) => notebook.id === id),
        )
        if (target) void create(contentFormat, target)
        else if (open.length > 0) return 'ask'
        else toast.warning(t('common.needNotebookFirst'))
        return 'done'
      },
    }
  }, [app, getState, openTab, cancelNoteLoad])

  return { ...actions, isCreating }
}

export type NoteTabs = ReturnType<typeof useNoteTabs>
