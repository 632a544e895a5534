/*
 * Renders the header and content of the second pane. The note comes from the split in the store:
 * if it is also the active note, MirrorPane follows the main editor, otherwise SidePane edits it
 * and reports its state up through onChange. That state and the header's own switch together
 * decide whether the pane counts as read-only. Swapping goes through the store, exchanging the
 * active note and the split's note, and the panes follow from there.
 */
import { ArrowLeftRight, BookOpen, PanelLeftClose, X } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { announce } from '@/lib/events'
import { useNoteContext } from '@/notes/commands'
import { toNoteTab } from '@/notes/commands/openNote'
import { applyLargeRichTextPolicy } from '@/notes/largeNotePolicy'
import { type EditorSplitState, useAppActions, useAppValue } from '@/shell/store'
import { useLayoutFallback } from '@/shell/useLayoutFallback'
import { Badge } from '@/ui/Badge'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { paneKeyOf } from '../editorMode'
import { NoteLoadingView } from '../NoteLoadingView'
import { MirrorPane } from './MirrorPane'
import { SidePane, type SideState } from './SidePane'
import { findKnownNote, useSideNote } from './useSideNote'
import '../texts'

/**
 * Overrides the background variable for the whole pane, so content using it changes colour along
 * with the header.
 */
const readOnlyBackground = { '--color-bg': 'var(--color-surface)' } as CSSProperties
/**
 * Stands in until SidePane reports for the first time.
 */
const initialSideState: SideState = { isSaving: false, isProtected: false, isOpenLocked: false, unlockHere() {} }

/** The second note. If both panes show the same note, this one mirrors the first. */
export function SecondaryEditorPane({ split }: { split: EditorSplitState }) {
  const { t } = useTranslation()
  const { noteId, direction, note } = split
  const active = useAppValue(({ activeNote }) => activeNote)
  // Gives the header a title while the note itself is still loading.
  const knownTitle = useAppValue((state) => findKnownNote(state, noteId)?.title)
  const { closeEditorSplit } = useAppActions()
  // Compared by id, and taken from the active note rather than the split's own copy.
  const mirrored = active?.id === noteId ? active : null
  // The second argument tells the hook that the note is mirrored.
  const loading = useSideNote(noteId, mirrored !== null)
  const [side, setSide] = useState(initialSideState)
  // State rather than a ref: SidePane needs a render with the element before it can put its
  // buttons there.
  const [slot, setSlot] = useState<HTMLElement | null>(null)
  const swapNotes = useSwapNotes()

  // A new note or direction resets the read-only switch.
  const [reference, setReference] = useState({ key: '', isOn: false })
  const referenceKey = `${direction}:${noteId}`
  // The key ties the switch to one note in one direction. After turning it on for 'right:a',
  // showing note b gives 'right:b', and the switch counts as off without an effect to reset it.
  const isReference = reference.isOn && reference.key === referenceKey
  // The reported state outlives the SidePane that sent it, so it is ignored while no note is
  // loaded.
  const isReadOnly = mirrored !== null || isReference || (note !== undefined && (side.isProtected || side.isOpenLocked))
  const toggleReference = () => {
    // A note locked on opening is unlocked by the same button. It counted as read-only, so the
    // next line turns the switch off, and one click makes it editable unless something else
    // protects it.
    if (side.isOpenLocked) side.unlockHere()
    setReference({ key: referenceKey, isOn: !isReadOnly })
  }

  // An empty title falls through as well, down to the placeholder text.
  const title = (mirrored ?? note)?.title || knownTitle || t('editorTabs.noTitle')
  const readOnlyReason = t(mirrored ? 'editorTabs.sameDocumentMirror' : 'editorTabs.readOnlyReference')
  const switchName = t(isReadOnly ? 'editorTabs.enableSplitEditing' : 'editorTabs.useAsReference')
  const size = useIsPhone() ? 'lg' : 'sm'
  return (
    <section
      aria-label={title}
      style={isReadOnly ? readOnlyBackground : undefined}
      className="flex min-h-0 min-w-0 flex-1 flex-col bg-bg"
    >
      <header className="flex h-11 shrink-0 select-none items-center gap-1 border-line border-b pr-3 pl-5 max-md:pr-2 max-md:pl-4">
        <h2 className="truncate font-medium text-secondary">{title}</h2>
        {isReadOnly && (
          <Badge title={readOnlyReason} className="ml-1 max-sm:hidden">
            {t(mirrored ? 'editorTabs.mirror' : 'editorTabs.readOnly')}
          </Badge>
        )}
        {side.isSaving && !mirrored && (
          <Spinner label={t('editor.savingStatus')} className="ml-1 size-3.5 text-accent" />
        )}
        <span className="flex-1" />
        <span ref={setSlot} className="contents" />
        <HideListButton />
        <IconButton
          size={size}
          label={mirrored ? readOnlyReason : switchName}
          pressed={isReadOnly}
          disabled={mirrored !== null || side.isProtected}
          onClick={toggleReference}
          className="aria-pressed:bg-active aria-pressed:text-accent-strong"
        >
          <BookOpen />
        </IconButton>
        <IconButton
          size={size}
          label={t('editorTabs.promoteSplit')}
          disabled={mirrored !== null || !note}
          onClick={swapNotes}
        >
          <ArrowLeftRight />
        </IconButton>
        <IconButton size={size} label={t('editorTabs.closeSplit')} onClick={closeEditorSplit}>
          <X />
        </IconButton>
      </header>
      <div className="relative flex min-h-0 flex-1 flex-col">
        {mirrored ? (
          <MirrorPane key={paneKeyOf(mirrored)} note={mirrored} />
        ) : (
          note && <SidePane key={paneKeyOf(note)} isReference={isReference} slot={slot} onChange={setSide} />
        )}
        {loading.state.visible && (
          <NoteLoadingView mode="overlay" hasHeader={false} state={loading.state} onRetry={loading.retry} />
        )}
      </div>
    </section>
  )
}

function HideListButton() {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const isCollapsed = useAppValue(({ noteListCollapsed }) => noteListCollapsed)
  // Any layout fallback counts as having no list to hide, so the button would have no effect to
  // offer.
  const isListHidden = useLayoutFallback() !== null
  const { toggleNoteListCollapsed } = useAppActions()
  if (isPhone || isCollapsed || isListHidden) return null
  return (
    <IconButton label={t('editorTabs.hideNoteListForSplit')} onClick={toggleNoteListCollapsed}>
      <PanelLeftClose />
    </IconButton>
  )
}

/** Swaps the notes without waiting for saves: otherwise the user could type in an editor about to be unmounted. */
function useSwapNotes(): () => void {
  const { app, getState, loader, hasTabs } = useNoteContext()
  return () => {
    // Announced before the state is read, so changes that listeners make at once are part of the
    // swap.
    announce('sorna:before-note-switch')
    const { activeNote, editorSplit, noteLoadingState } = getState()
    const note = editorSplit?.note
    // Nothing to swap while the second note is loading or when both panes show the same one.
    if (!note || note.id === activeNote?.id) return
    // A load still under way was meant for the main pane, which now gets another note.
    if (noteLoadingState.pendingNoteId) loader.cancelNoteLoad()
    const { direction } = editorSplit
    // With a active and b beside it, b becomes active here and a moves to the split below. The
    // constants read earlier still hold both notes after the store has changed.
    app.setActiveNote(applyLargeRichTextPolicy(note))
    if (activeNote) app.splitEditor({ noteId: activeNote.id, direction, note: activeNote })
    else app.closeEditorSplit()
    if (!hasTabs()) return
    // Both notes need a tab, since the second one may have been opened without any.
    app.openNoteTab(toNoteTab(note))
    if (activeNote) app.openNoteTab(toNoteTab(activeNote))
  }
}
