/*
 * Bundles what can be done with tabs into one set of actions for the tab bar and its menus.
 * Closing tabs first updates the list in the store and then brings the editor in line, by opening
 * another tab or closing the note. The state is read at the time of each call, so the actions
 * needn't be rebuilt when the tabs change.
 */
import { useMemo, useState } from 'react'
import type { ContentFormat } from '@/api/records'
import { t } from '@/i18n'
import { useNoteContext } from '@/notes/commands'
import { createNote } from '@/notes/commands/createNote'
import { resolveDefaultNotebook } from '@/notes/commands/defaultNotebook'
import { closeNote, openBeside } from '@/notes/commands/openNote'
import { listNotebooksForNew } from '@/notes/lockedNotebooks'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { type EditorSplitState, type NoteTab, useAppActions, useAppSnapshot } from '@/shell/store'
import { type CopyKind, type DropTarget, findNeighborTab, keepTabsBeside, moveTab, textOfTab } from './tabList'
import { useOpenTab } from './useOpenTab'
import '../texts'

/**
 * Derived from the hook, so a new action becomes part of the type by itself.
 */
export type NoteTabs = ReturnType<typeof useNoteTabs>

export function useNoteTabs() {
  const app = useAppActions()
  const getState = useAppSnapshot()
  const openTab = useOpenTab()
  const context = useNoteContext()
  const { cancelNoteLoad } = context.loader
  const [isCreating, setCreating] = useState(false)

  const actions = useMemo(() => {
    const tabs = () => getState().openNoteTabs
    const activeId = () => getState().activeNote?.id
    const closeActiveNote = () => {
      // A load that is still under way could otherwise open its note after the active one was
      // closed.
      if (getState().noteLoadingState.pendingNoteId) cancelNoteLoad()
      closeNote(context)
    }
    // The next tab has to be among the remaining ones. It is opened only if the active note has no
    // tab left; otherwise the editor keeps its note.
    const closeAllExcept = (remaining: NoteTab[], nextTab: NoteTab) => {
      app.setNoteTabs(remaining)
      if (!remaining.some(({ id }) => id === activeId())) openTab(nextTab)
    }
    const create = async (contentFormat: ContentFormat, notebookId: string) => {
      setCreating(true)
      const isMarkdown = contentFormat === 'markdown'
      // A Markdown note starts with explicitly empty content, while for other formats the content
      // is left to createNote.
      await createNote(context, {
        notebookId,
        title: t('common.untitledNote'),
        contentFormat,
        ...(isMarkdown && { content: '', contentText: '' }),
      })
      app.refreshNotes()
      setCreating(false)
    }
    return {
      open: (tab: NoteTab) => openTab(tab),
      close: (id: string): void => {
        // Looked up before closeNoteTab, because a tab that has left the list has no neighbor to
        // find.
        const neighbor = findNeighborTab(tabs(), id)
        const { pendingNoteId } = getState().noteLoadingState
        app.closeNoteTab(id)
        // Closing the active tab moves on to its neighbor, or closes the note if there is none.
        // Closing a tab whose note is still loading stops that load, and for other tabs the editor
        // stays as it is.
        if (id === activeId()) {
          if (neighbor) openTab(neighbor)
          else closeActiveNote()
        } else if (id === pendingNoteId) cancelNoteLoad()
      },
      closeOthers: (tab: NoteTab) => closeAllExcept([tab], tab),
      // Closing the tabs on the right means keeping the left side, so the sides are swapped here
      // and below.
      closeToRight: (tab: NoteTab) => closeAllExcept(keepTabsBeside(tabs(), tab.id, 'left'), tab),
      closeToLeft: (tab: NoteTab) => closeAllExcept(keepTabsBeside(tabs(), tab.id, 'right'), tab),
      closeAll: (): void => {
        app.clearNoteTabs()
        closeActiveNote()
      },
      move: (id: string, dropTarget: DropTarget): void => {
        const moved = moveTab(tabs(), id, dropTarget)
        if (moved) app.setNoteTabs(moved)
      },
      split: (tab: NoteTab, direction: EditorSplitState['direction']) => openBeside(context, tab.id, direction),
      closeSplit: app.closeEditorSplit,
      closeAllSplits: app.clearEditorSplits,
      togglePinned: (tab: NoteTab) => app.updateNoteTab({ id: tab.id, pinned: !tab.pinned }),
      copy: async (kind: CopyKind, tab: NoteTab): Promise<void> => {
        const text = textOfTab(kind, tab, t('editorTabs.noTitle'), getState().notebooks)
        if (await copyTextToClipboard(text)) toast.success(t('editorTabs.copySuccess'))
        else toast.error(t('editorTabs.copyFailed'))
      },
      create,
      /** Returns "ask" if the user has to select a notebook first. */
      createInCurrentNotebook: (contentFormat: ContentFormat): 'ask' | 'done' => {
        const { activeNote, selectedNotebookId } = getState()
        const notebooks = listNotebooksForNew(getState())
        // The notebook of the active note comes before the selected one, but either counts only if
        // it is offered for new notes. If the active note is in A, which isn't offered, and B is
        // selected and offered, the note goes to B.
        const target = [activeNote?.notebookId, selectedNotebookId].find((id) =>
          notebooks.some((notebook) => notebook.id === id),
        )
        // Without a target the user is asked, provided there is something to choose from. With no
        // notebooks at all a default one is resolved, and without an id from there no note is
        // created.
        if (target) void create(contentFormat, target)
        else if (notebooks.length > 0) return 'ask'
        else void resolveDefaultNotebook(context).then((id) => (id ? create(contentFormat, id) : undefined))
        // Says only that no choice is needed; the note may still be in the making.
        return 'done'
      },
    }
  }, [app, getState, openTab, context, cancelNoteLoad])

  // This object is new on each render, but the functions in it stay the same while the memo holds,
  // so effects should depend on a single action and not on the whole object.
  return { ...actions, isCreating }
}
