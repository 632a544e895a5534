/*
 * Lays out the buttons above an open note and adapts them to the measured width of the bar. When
 * the width falls below what the buttons need, some are left out and PaneMenu is told to list them
 * instead, so each action stays reachable. The open state of the notebook picker is kept here
 * because both the path button and the menu open it. The small components at the end run the same
 * command objects as the menus, but draw them as icon buttons.
 */
import clsx from 'clsx'
import { ChevronDown, Eye, Lock, Maximize, Minimize, Pin, Star } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Note, rightsOn } from '@/api/records'
import { useNoteContext } from '@/notes/commands'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { useAppActions, useAppValue } from '@/shell/store'
import { Badge } from '@/ui/Badge'
import { IconButton } from '@/ui/IconButton'
import { Popover } from '@/ui/Popover'
import { ScrollArea } from '@/ui/ScrollArea'
import { useIsNarrow } from '@/ui/useIsNarrow'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { aiTags, aiTitle } from './ai/commands'
import { NotebookSuggestions } from './ai/NotebookSuggestions'
import { useAiRunning } from './ai/running'
import { ExpandListButton } from './ExpandListButton'
import { moveFocusByArrowKey, NotebookChoices, NotebookPath } from './NotebookPicker'
import { PaneMenu } from './PaneMenu'
import type { PaneView } from './paneView'
import { backlinks } from './relations/command'
import { backlinkBadge, useBacklinkCount } from './relations/useBacklinkCount'
import { SyncStatusButton } from './SyncStatusButton'
import { shareNote } from './share/command'
import './texts'
import '@/notes/texts'

/** Width in px needed for all buttons; below it, some move into the menu. Touch buttons are larger. */
const fullWidth = { mouse: 560, touch: 700 }
/**
 * Added to the required width only while the badge is shown.
 */
const liveBadgeWidth = 60

/** The bar above an open note on wide screens. */
export function Toolbar({ note, view }: { note: Note; view: PaneView }) {
  const { t } = useTranslation()
  const { controller, actions, presence, areNotesOff } = view
  const { toggleEditorFullscreen } = useAppActions()
  const saveState = useAppValue(({ syncStatus, lastSyncedAt }) => ({ syncStatus, lastSyncedAt }))
  const isFullscreen = useAppValue(({ editorFullscreen }) => editorFullscreen)
  const [isPickerOpen, setPickerOpen] = useState(false)
  const { isReadOnly } = controller
  // Covers the flag buttons and the picker. The share and backlink buttons depend on areNotesOff
  // alone, so they stay usable on a note that can't be written to.
  const areActionsDisabled = !controller.isWritable || areNotesOff
  /** Pin, star and lock can only be changed in the note's own space, and not in the trash. */
  const canSetFlags = isInCurrentSpace(note) && !note.isTrashed
  const toolbar = useRef<HTMLElement>(null)
  const hasTouchInput = useMediaQuery('(pointer: coarse)')
  // Collaboration alone isn't enough: the badge disappears when the connection is lost, and the
  // required width shrinks with it.
  const isLive = controller.isCollaborative && presence.isConnected
  // With a mouse and a live note this gives 560 + 60 = 620 px, with touch 700 + 60 = 760 px.
  const requiredWidth = (hasTouchInput ? fullWidth.touch : fullWidth.mouse) + (isLive ? liveBadgeWidth : 0)
  // Measures the header itself, not the window, so a pane squeezed by its neighbors also counts as
  // narrow.
  const isNarrow = useIsNarrow(toolbar, requiredWidth)
  // Used by the suggestions and the full list alike. The picker closes at once, without waiting
  // for the move to finish.
  const moveTo = (notebookId: string) => {
    setPickerOpen(false)
    void actions.moveTo(notebookId)
  }
  // The whole bar is hidden by CSS on small screens but stays mounted. The preview button only
  // leads from editing to the preview; the menu entry also leads back. The lock button stays
  // visible for a locked note from another space, where it is disabled unless
  // controller.isOpenLocked is set. Its color tells the two cases apart: warning for a lock stored
  // on the note, primary for a note that is only open as locked.
  return (
    <header
      ref={toolbar}
      className="flex h-11 shrink-0 select-none items-center gap-1 border-line border-b pr-3 pl-5 max-md:hidden"
    >
      <ExpandListButton className="-ml-2" />
      <Popover
        label={t('editor.moveToNotebook')}
        open={isPickerOpen}
        onOpenChange={setPickerOpen}
        trigger={
          <button
            type="button"
            title={t('editor.moveToNotebook')}
            disabled={areActionsDisabled || !!note.isTrashed || !rightsOn(note).mayMove}
            className="-ml-1.5 flex h-[26px] min-w-0 items-center gap-1 rounded-button px-1.5 text-sm text-tertiary hover:bg-hover aria-expanded:bg-hover"
          >
            <NotebookPath notebookId={note.notebookId} />
            <ChevronDown className="size-3 text-faint" />
          </button>
        }
        className="w-72 p-[5px]!"
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside have the focus */}
        <div onKeyDown={moveFocusByArrowKey}>
          <NotebookSuggestions note={note} onSelect={moveTo} />
          <p className="ui-caption px-2.5 py-1.5">{t('editor.moveToLabel')}</p>
          <ScrollArea className="max-h-[min(60dvh,420px)]">
            <NotebookChoices note={note} onSelect={moveTo} />
          </ScrollArea>
        </div>
      </Popover>
      {isLive && <LiveBadge />}
      {!isNarrow && <FormatBadge note={note} />}
      <span className="flex-1" />

      <SyncStatusButton compact={isNarrow} {...saveState} onManualSync={controller.manualSync} />
      {controller.isHtml && !controller.isHtmlView && (
        <IconButton
          label={t('editor.htmlPreview.switchToPreview')}
          title={t('editor.htmlPreview.switchToPreviewTooltip')}
          onClick={controller.toggleHtmlView}
        >
          <Eye />
        </IconButton>
      )}
      {!note.isTrashed && (canSetFlags || !!note.isLocked || controller.isOpenLocked) && (
        <IconButton
          label={t(isReadOnly ? 'editor.unlockTooltip' : 'editor.lockTooltip')}
          disabled={areActionsDisabled || !(canSetFlags || controller.isOpenLocked)}
          onClick={actions.toggleLock}
        >
          <Lock className={clsx(note.isLocked ? 'text-warning' : controller.isOpenLocked && 'text-primary')} />
        </IconButton>
      )}
      {!isNarrow && canSetFlags && (
        <IconButton
          label={t(note.isPinned ? 'editor.unpinTooltip' : 'editor.pinTooltip')}
          disabled={areActionsDisabled}
          onClick={actions.togglePinned}
        >
          <Pin className={clsx(!!note.isPinned && 'fill-current text-accent')} />
        </IconButton>
      )}
      {canSetFlags && (
        <IconButton
          label={t(note.isFavorite ? 'editor.unfavoriteTooltip' : 'editor.favoriteTooltip')}
          disabled={areActionsDisabled}
          onClick={actions.toggleFavorite}
        >
          <Star className={clsx(!!note.isFavorite && 'fill-current text-star')} />
        </IconButton>
      )}
      {!isNarrow && (
        <>
          <AiButtons note={note} isReadOnly={isReadOnly || areNotesOff} />
          <ShareButton note={note} disabled={areNotesOff} />
          <BacklinksButton note={note} disabled={areNotesOff} />
        </>
      )}
      <IconButton label={t(isFullscreen ? 'pane.exitFullscreen' : 'pane.fullscreen')} onClick={toggleEditorFullscreen}>
        {isFullscreen ? <Minimize /> : <Maximize />}
      </IconButton>
      <PaneMenu note={note} view={view} isToolbarNarrow={isNarrow} onMove={() => setPickerOpen(true)} />
    </header>
  )
}

function AiButtons({ note, isReadOnly }: { note: Note; isReadOnly: boolean }) {
  const context = useNoteContext()
  // Nothing here reads the results, but as hooks both must be called on every render, before the
  // commands are filtered.
  useAiRunning('title', note.id)
  useAiRunning('tags', note.id)
  // The filter keeps commands that answer true or 'disabled'. The comparison with true further
  // down then greys out the second kind, so such a button keeps its place in the bar.
  return [aiTitle, aiTags]
    .filter((command) => command.isOffered([note]))
    .map((command) => (
      <IconButton
        key={command.id}
        label={command.label([note])}
        disabled={isReadOnly || command.isOffered([note]) !== true}
        onClick={() => void command.run(context, [note])}
      >
        {command.icon([note])}
      </IconButton>
    ))
}

function ShareButton({ note, disabled }: { note: Note; disabled: boolean }) {
  // Must stay above the early return, because React needs the same hooks in the same order on
  // every render.
  const context = useNoteContext()
  if (!shareNote.isOffered([note])) return null
  return (
    <IconButton label={shareNote.label([note])} disabled={disabled} onClick={() => void shareNote.run(context, [note])}>
      {shareNote.icon([note])}
    </IconButton>
  )
}

/** Shows the number of links to the note, and opens their list. */
function BacklinksButton({ note, disabled }: { note: Note; disabled: boolean }) {
  const { t } = useTranslation()
  const context = useNoteContext()
  // An empty badge text hides the badge and leaves the plain label.
  const badge = backlinkBadge(useBacklinkCount(note.id))
  const label = t('pane.backlinks')
  // The number is part of the button's label, so the visible badge is hidden from screen readers
  // to avoid reading it twice. The badge also ignores the pointer, because it lies over the button
  // and would otherwise catch clicks meant for it.
  return (
    <span className="relative">
      <IconButton
        label={badge ? `${label} ${badge}` : label}
        disabled={disabled}
        onClick={() => void backlinks.run(context, [note])}
      >
        {backlinks.icon([note])}
      </IconButton>
      {badge && (
        <Badge
          aria-hidden
          className="pointer-events-none absolute top-0 left-4 h-3! border-transparent! bg-bg px-px! text-accent-strong! tabular-nums"
        >
          {badge}
        </Badge>
      )}
    </span>
  )
}

/** Shows that the note is edited together in real time. */
function LiveBadge() {
  const { t } = useTranslation()
  return (
    <Badge tone="success" title={t('pane.live')} className="ml-1 gap-1">
      {/* Animated in steps: a smooth pulse would repaint the page sixty times a second. */}
      <i aria-hidden className="size-1 animate-pulse rounded-full bg-current [animation-timing-function:steps(8)]" />
      Live
    </Badge>
  )
}

function FormatBadge({ note }: { note: Note }) {
  const { t } = useTranslation()
  // Any format other than Markdown is labelled as rich text. The badge shows the short name and
  // its tooltip the full one.
  const isMarkdown = note.contentFormat === 'markdown'
  return (
    <Badge title={t(isMarkdown ? 'note.format.markdown' : 'note.format.richText')} className="ml-1">
      {t(isMarkdown ? 'note.format.markdownShort' : 'note.format.richTextShort')}
    </Badge>
  )
}
