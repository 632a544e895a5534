import { ChevronLeft, FileText } from 'lucide-react'
import { AnimatePresence, motion } from 'motion/react'
import { useCallback, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import type { DocumentHeading } from '@/editor/saveContract'
import { usePhoneLayout } from '@/editor/viewState/usePhoneLayout'
import { useNoteLoader } from '@/notes/useNoteLoader'
import { getShortcutLabel } from '@/shell/shortcuts'
import { useAppActions, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { type NoteController, useNoteController } from './controller'
import { EditorErrorBoundary } from './EditorErrorBoundary'
import { MarkdownEditor, RichTextEditor } from './editors'
import { MobileHeader } from './MobileHeader'
import { NoteLoadingView } from './NoteLoadingView'
import { useDeleteKey, useNoteActions } from './noteActions'
import { NoteOutlinePanel } from './outline/NoteOutlinePanel'
import { PhoneOutline } from './outline/PhoneOutline'
import { useOutlineWidth } from './outline/useOutlineWidth'
import { ExpandListButton, Toolbar } from './Toolbar'
import { NoteTabsBar } from './tabs/NoteTabsBar'

/** The editor column's screen: one note with everything around it, or what stands in its place. */
export function EditorPane() {
  const controller = useNoteController()
  const isLoading = useAppValue((state) => state.noteLoading)
  if (controller.note) return <NoteScreen note={controller.note} controller={controller} />
  return isLoading ? <NoteLoad mode="page" /> : <EmptyScreen />
}

function NoteScreen({ note, controller }: { note: Note; controller: NoteController }) {
  const { t } = useTranslation()
  const { prefs } = useUserPreferences()
  const actions = useNoteActions(controller)
  const { isPhone, isCompact } = usePhoneLayout(note.id, controller.isEditable)
  const isFullscreen = useAppValue((state) => state.editorFullscreen)
  const hasSplit = useAppValue((state) => state.editorSplit !== null)

  const [headings, setHeadings] = useState<DocumentHeading[]>([])
  const scrollTo = useRef<((pos: number) => void) | null>(null)
  const takeScrollTo = useCallback((scroll: (pos: number) => void) => {
    scrollTo.current = scroll
  }, [])
  const goTo = (pos: number) => scrollTo.current?.(pos)

  const outline = useOutlineWidth()
  const [isOutlineOpen, setOutlineOpen] = useState(prefs.outlineDefaultOpen)
  const [isPhoneOutlineOpen, setPhoneOutlineOpen] = useState(false)
  const isOutlineShown = !isPhone && isOutlineOpen && !isFullscreen
  useDeleteKey(!note.isLocked && !note.isTrashed && !controller.isOpenLocked, actions.askToTrash)

  const view = {
    ...{ controller, actions, isOutlineShown },
    toggleOutline: () => (isPhone ? setPhoneOutlineOpen(true) : setOutlineOpen(!isOutlineOpen)),
  }
  const { editorRef, handleUpdate, onTagsChange, openNote } = controller
  const inputs = {
    ...{ ref: editorRef, note, onTagsChange, editable: controller.isEditable },
    ...{ onUpdate: handleUpdate, onHeadingsChange: setHeadings, onEditorReady: takeScrollTo },
  }

  return (
    <div className="relative flex min-h-0 min-w-0 flex-1 animate-fade-in flex-col bg-bg">
      {isPhone ? <MobileHeader {...{ note, view, isCompact }} /> : <Toolbar note={note} view={view} />}
      {prefs.enableNoteTabs && !hasSplit && !isPhone && <NoteTabsBar />}
      {controller.isTextUnkept && (
        <p role="alert" className="shrink-0 bg-danger-muted px-5 py-2 text-danger max-md:px-4">
          {t('fixed.pane.textNotKept')}
        </p>
      )}
      <div className="@container relative flex min-h-0 flex-1">
        <div className="relative flex min-h-0 min-w-0 flex-1 flex-col">
          <EditorErrorBoundary resetKey={note.id}>
            {note.contentFormat === 'markdown' ? (
              <MarkdownEditor {...inputs} />
            ) : (
              <RichTextEditor {...inputs} onOpenNote={openNote} />
            )}
          </EditorErrorBoundary>
          {controller.isConverting && (
            <div role="status" className="absolute inset-0 z-20 flex items-center justify-center gap-2 bg-bg/80">
              <Spinner />
              {t('editor.modeSwitch.switchingLabel')}
            </div>
          )}
        </div>
        {isOutlineShown && (
          <NoteOutlinePanel
            {...{ headings, width: outline.width, onSelect: goTo }}
            onClose={() => setOutlineOpen(false)}
            onResizeStart={outline.startResize}
            onResetWidth={outline.resetWidth}
          />
        )}
      </div>
      {isPhone && (
        <PhoneOutline
          {...{ headings, onSelect: goTo }}
          open={isPhoneOutlineOpen}
          onClose={() => setPhoneOutlineOpen(false)}
        />
      )}
      <LoadOverNote />
    </div>
  )
}

/** While another note is on its way, it covers the one still shown. */
function LoadOverNote() {
  const requestId = useAppValue((state) => (state.noteLoading ? state.noteLoadingState.requestId : null))
  return (
    <AnimatePresence>
      {requestId !== null && (
        <motion.div
          key={requestId}
          className="absolute inset-0 z-30 flex flex-col"
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.14 }}
        >
          <NoteLoad mode="overlay" />
        </motion.div>
      )}
    </AnimatePresence>
  )
}

function NoteLoad({ mode }: { mode: 'page' | 'overlay' }) {
  const { t } = useTranslation()
  const state = useAppValue((state) => state.noteLoadingState)
  const { retryNoteLoad } = useNoteLoader()
  const { setMobileView } = useAppActions()
  return (
    <NoteLoadingView
      {...{ state, mode }}
      onRetry={() => void retryNoteLoad()}
      onBack={() => setMobileView('list')}
      loadingLabel={t('editor.noteLoading')}
      errorTitle={t('noteList.loadErrorTitle')}
      errorDescription={t('noteList.loadErrorDesc')}
      retryLabel={t('noteList.retryLoad')}
    />
  )
}

function EmptyScreen() {
  const { t } = useTranslation()
  const { setMobileView } = useAppActions()
  return (
    <div className="relative flex flex-1 flex-col bg-bg">
      <ExpandListButton className="absolute top-[9px] left-3 max-md:hidden" />
      <header className="flex h-[calc(52px+var(--safe-area-top,0px))] shrink-0 items-center px-2 pt-(--safe-area-top,0px) md:hidden">
        <IconButton size="lg" label={t('editor.back')} title="" onClick={() => setMobileView('list')}>
          <ChevronLeft />
        </IconButton>
      </header>
      <div className="flex flex-1 flex-col items-center justify-center gap-1 p-6 text-center max-md:pb-28">
        <FileText aria-hidden className="mb-3 size-9 stroke-[1.1] text-faint max-md:hidden" />
        <p className="font-medium text-md text-secondary">{t('editor.selectNote')}</p>
        <p className="text-tertiary">{t('editor.orCreateNew')}</p>
        <p className="mt-4 flex items-center gap-2 text-quaternary text-sm max-md:hidden">
          <kbd className="rounded-button border border-line bg-surface px-1.5 py-0.5 text-xs">
            {getShortcutLabel('new-note')}
          </kbd>
          {t('editor.newNoteShortcut')}
        </p>
      </div>
    </div>
  )
}
