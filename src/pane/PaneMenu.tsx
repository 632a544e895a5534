/*
 * Builds the two overflow menus of an open note: PaneMenu for the toolbar and PhoneMenu as a
 * popover whose open state belongs to the caller. Both take rights and state from the note and the
 * shared view object, and decide from them which rows appear and which are disabled. Rows that
 * come from command objects pass through CommandGroup, which filters the commands for the note and
 * hands each one back to the menu to draw in its own style. Command rows start their action only
 * after a short delay, so that the menu has closed first.
 */
import {
  ChevronDown,
  ChevronRight,
  Ellipsis,
  Eye,
  FolderInput,
  ListTree,
  Lock,
  LockOpen,
  PenLine,
  Pin,
  PinOff,
  Search,
  Star,
  Trash2,
} from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { type Note, rightsOn } from '@/api/records'
import { announce } from '@/lib/events'
import { type NoteCommand, useNoteContext } from '@/notes/commands'
import { openNoteExports, printNote } from '@/notes/commands/exports'
import { pin } from '@/notes/commands/flags'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import { Badge } from '@/ui/Badge'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem, MenuSeparator } from '@/ui/Menu'
import { Popover } from '@/ui/Popover'
import { aiMindMap, aiSummary, aiTags, aiTitle } from './ai/commands'
import { noteAttachments } from './attachmentsCommand'
import { noteComments } from './comments/command'
import { splitByHeadings } from './headingSplit/command'
import { versionHistory } from './history/command'
import { NotebookChoices } from './NotebookPicker'
import type { PaneView } from './paneView'
import { PresenceAvatars } from './presence/PresenceAvatars'
import { backlinks } from './relations/command'
import { backlinkBadge, useBacklinkCount } from './relations/useBacklinkCount'
import { shareNote } from './share/command'
import '@/editor/texts'
import './texts'

interface PaneMenuProps {
  note: Note
  view: PaneView
  /** The toolbar is too narrow for all buttons; the menu contains the rest. */
  isToolbarNarrow: boolean
  /**
   * Runs after the menu has closed. The toolbar passes a function that opens its notebook picker.
   */
  onMove(): void
}

/**
 * Shared by both menus, so a command added here appears in each of them, with printing first.
 */
const exportCommands: readonly NoteCommand[] = [printNote, ...openNoteExports]

/** All actions for the open note that have no button in the toolbar. */
export function PaneMenu({ note, view, isToolbarNarrow, onMove }: PaneMenuProps) {
  const { t } = useTranslation()
  const { controller, actions, presence, areNotesOff, isOutlineShown, toggleOutline } = view
  const isMarkdown = note.contentFormat === 'markdown'
  // Also disables the trash item below, so a note that may not be moved can't be deleted from here
  // either.
  const isMoveDisabled = !rightsOn(note).mayMove || areNotesOff
  // The id becomes the React key, because CommandGroup collects the rows in an array. The label
  // becomes the content, and the remaining icon and disabled flag are passed on as props.
  const commandItem: CommandGroupProps['children'] = ({ id, label, ...entry }, run) => (
    <MenuItem key={id} {...entry} onSelect={() => runAfterMenuClosed(run)}>
      {label}
    </MenuItem>
  )
  // The commands added for a narrow toolbar are the ones whose buttons Toolbar drops at that
  // width, so both places must change together. The star has no entry because its button stays at
  // every width. The AI group is disabled by the controller's read-only state and the other groups
  // by areNotesOff, so a read-only note can still be exported.
  return (
    <Menu
      align="end"
      trigger={
        <IconButton label={t('tiptap.moreMenu')}>
          <Ellipsis />
        </IconButton>
      }
      className="w-56"
    >
      <div className="flex items-center gap-1.5 px-2.5 py-1.5">
        <span className="ui-caption">{t(isMarkdown ? 'note.format.markdown' : 'note.format.richText')}</span>
        {controller.isHtml && <Badge>HTML</Badge>}
        <span className="flex-1" />
        <PresenceAvatars {...presence} />
      </div>
      {!note.isTrashed && (
        <MenuItem icon={<FolderInput />} disabled={isMoveDisabled} onSelect={() => runAfterMenuClosed(onMove)}>
          {t('editor.moveToNotebook')}
        </MenuItem>
      )}
      <MenuItem icon={<ListTree />} onSelect={toggleOutline}>
        {t(isOutlineShown ? 'editor.hideOutline' : 'editor.showOutline')}
      </MenuItem>
      {controller.isHtml && !note.isTrashed && (
        <MenuItem
          icon={controller.isHtmlView ? <PenLine /> : <Eye />}
          disabled={controller.isReadOnly || !controller.isWritable}
          onSelect={() => runAfterMenuClosed(controller.toggleHtmlView)}
        >
          {t(controller.isHtmlView ? 'editor.htmlPreview.switchToEdit' : 'editor.htmlPreview.switchToPreview')}
        </MenuItem>
      )}
      <CommandGroup
        note={note}
        commands={[
          ...(isToolbarNarrow ? [pin, shareNote, backlinks] : []),
          splitByHeadings,
          versionHistory,
          noteComments,
          noteAttachments,
        ]}
        isReadOnly={areNotesOff}
      >
        {commandItem}
      </CommandGroup>
      <CommandGroup
        note={note}
        commands={[...(isToolbarNarrow ? [aiTitle, aiTags] : []), aiSummary, aiMindMap]}
        isReadOnly={controller.isReadOnly}
      >
        {commandItem}
      </CommandGroup>
      <CommandGroup note={note} commands={exportCommands} isReadOnly={areNotesOff}>
        {commandItem}
      </CommandGroup>
      {!note.isTrashed && (
        <>
          <MenuSeparator />
          <MenuItem
            danger
            icon={<Trash2 />}
            disabled={controller.isReadOnly || isMoveDisabled}
            onSelect={actions.moveToTrash}
          >
            {t('editor.trashTooltip')}
          </MenuItem>
        </>
      )}
    </Menu>
  )
}

interface CommandGroupProps {
  note: Note
  /** In menu order. Commands that don't apply to this note are left out. */
  commands: readonly NoteCommand[]
  /** Disables the whole group. */
  isReadOnly?: boolean
  /**
   * Draws one row. run is already bound to the note and its context, and the row must use id as
   * its key.
   */
  children(entry: { id: string; label: string; icon: ReactNode; disabled: boolean }, run: () => void): ReactNode
}

function CommandGroup({ note, commands, isReadOnly = false, children }: CommandGroupProps) {
  const context = useNoteContext()
  const hasSplit = useAppValue((state) => state.editorSplit !== null)
  // flatMap lets a command that isn't offered disappear by returning an empty array, while the
  // order of the others is kept.
  const entries = commands.flatMap((command) => {
    // Splitting by headings isn't available while two notes are side by side.
    const availability = !(hasSplit && command === splitByHeadings) && command.isOffered([note])
    if (!availability) return []
    const entry = { id: command.id, label: command.label([note]), icon: command.icon([note]) }
    // An offer has three outcomes: false has already removed the row, 'disabled' keeps it visible
    // but greyed out, and true leaves it usable unless the whole group is read-only.
    const isDisabled = isReadOnly || availability === 'disabled'
    return children({ ...entry, disabled: isDisabled }, () => void command.run(context, [note]))
  })
  // Without this, a group with no offered commands would leave a lone separator in the menu.
  if (entries.length === 0) return null
  return (
    <>
      <hr className="ui-separator" />
      {entries}
    </>
  )
}

/** Waits until the closing menu has returned the focus to its button, which would close an open panel. */
function runAfterMenuClosed(action: () => void): void {
  // The timer isn't cancelled when the menu unmounts, so the action must not depend on the menu
  // still being there.
  setTimeout(action, 50)
}

interface PhoneMenuProps {
  note: Note
  view: PaneView
  /**
   * Controlled by the parent, like the move list below: the menu only reports the wanted state
   * through the callbacks.
   */
  open: boolean
  onOpenChange(open: boolean): void
  /** The list of target notebooks is expanded in the menu. */
  isMoveListOpen: boolean
  onMoveListChange(open: boolean): void
}

export function PhoneMenu({ note, view, open, onOpenChange, isMoveListOpen, onMoveListChange }: PhoneMenuProps) {
  const { t } = useTranslation()
  const { controller, actions, areNotesOff, toggleOutline } = view
  const backlinkCount = useBacklinkCount(note.id)
  const isTrashed = !!note.isTrashed
  /** Pin, star and lock can only be changed in the note's own space, and not in the trash. */
  const canSetFlags = isInCurrentSpace(note) && !isTrashed
  const areActionsDisabled = !controller.isWritable || areNotesOff
  // Stricter than being writable: a note that can be edited but lacks the mayMove right keeps its
  // star usable, while its move and trash rows are disabled.
  const isMoveDisabled = areActionsDisabled || !rightsOn(note).mayMove
  // Makes a click handler that asks the parent to close the menu and then acts at once, ignoring
  // the action's result. Actions that may open a panel must wrap themselves in runAfterMenuClosed
  // as well, as the command rows and the search row do.
  const closeThen = (action: () => unknown) => () => {
    onOpenChange(false)
    action()
  }
  // CommandGroup treats all commands alike, so the backlink row is recognised by its id here to
  // append the number of links.
  const commandItem: CommandGroupProps['children'] = ({ id, label, ...entry }, run) => (
    <Item key={id} {...entry} onClick={closeThen(() => runAfterMenuClosed(run))}>
      {label}
      {id === backlinks.id && ` ${backlinkBadge(backlinkCount)}`}
    </Item>
  )
  // The lock row has a wider condition than the star and pin. A locked note from another space
  // still shows it, so that the lock is visible, but it is disabled there unless
  // controller.isOpenLocked is set. The move row is the one that keeps the popover open: it
  // expands the notebook list in place, and choosing a notebook closes the menu. The list also
  // checks isMoveDisabled, so it disappears if the right to move is lost while it is expanded.
  return (
    <Popover
      open={open}
      onOpenChange={onOpenChange}
      align="end"
      label={t('tiptap.moreMenu')}
      trigger={
        <IconButton size="lg" label={t('tiptap.moreMenu')} title="">
          <Ellipsis />
        </IconButton>
      }
      className="ui-menu max-h-[min(70dvh,var(--radix-popover-content-available-height))] w-64 p-[5px]!"
    >
      {/* The Markdown editor has a search button in its own toolbar. */}
      {(note.contentFormat !== 'markdown' || !controller.isEditable) && !controller.isHtmlView && (
        <Item icon={<Search />} onClick={closeThen(() => runAfterMenuClosed(() => announce('sorna:open-search')))}>
          {t('editor.searchInNote')}
        </Item>
      )}
      {canSetFlags && (
        <Item icon={<Star />} disabled={areActionsDisabled} onClick={closeThen(actions.toggleFavorite)}>
          {t(note.isFavorite ? 'editor.unfavoriteTooltip' : 'editor.favoriteTooltip')}
        </Item>
      )}
      {!isTrashed && (canSetFlags || !!note.isLocked || controller.isOpenLocked) && (
        <Item
          icon={controller.isReadOnly ? <LockOpen /> : <Lock />}
          disabled={areActionsDisabled || !(canSetFlags || controller.isOpenLocked)}
          onClick={closeThen(actions.toggleLock)}
        >
          {t(controller.isReadOnly ? 'editor.unlockTooltip' : 'editor.lockTooltip')}
        </Item>
      )}
      {canSetFlags && (
        <>
          <hr className="ui-separator" />
          <Item
            icon={note.isPinned ? <PinOff /> : <Pin />}
            disabled={areActionsDisabled || !!note.isLocked}
            onClick={closeThen(actions.togglePinned)}
          >
            {t(note.isPinned ? 'editor.unpinTooltip' : 'editor.pinTooltip')}
          </Item>
        </>
      )}
      {!isTrashed && (
        <>
          <hr className="ui-separator" />
          <Item
            icon={<FolderInput />}
            disabled={isMoveDisabled}
            aria-expanded={isMoveListOpen}
            onClick={() => onMoveListChange(!isMoveListOpen)}
            end={isMoveListOpen ? <ChevronDown /> : <ChevronRight />}
          >
            {t('editor.moveToNotebook')}
          </Item>
          {isMoveListOpen && !isMoveDisabled && (
            <div className="my-1 rounded-card bg-surface">
              <NotebookChoices note={note} onSelect={(notebookId) => closeThen(() => actions.moveTo(notebookId))()} />
            </div>
          )}
        </>
      )}
      <Item icon={<ListTree />} onClick={closeThen(toggleOutline)}>
        {t('editor.showOutline')}
      </Item>
      {controller.isHtml && !note.isTrashed && (
        <Item
          icon={controller.isHtmlView ? <PenLine /> : <Eye />}
          disabled={controller.isReadOnly || !controller.isWritable}
          onClick={closeThen(controller.toggleHtmlView)}
        >
          {t(controller.isHtmlView ? 'editor.htmlPreview.switchToEdit' : 'editor.htmlPreview.switchToPreview')}
        </Item>
      )}
      <CommandGroup
        note={note}
        commands={[shareNote, versionHistory, noteComments, backlinks, noteAttachments, splitByHeadings]}
        isReadOnly={areNotesOff}
      >
        {commandItem}
      </CommandGroup>
      <CommandGroup note={note} commands={[aiTitle, aiTags, aiSummary]} isReadOnly={controller.isReadOnly}>
        {commandItem}
      </CommandGroup>
      <CommandGroup note={note} commands={exportCommands} isReadOnly={areNotesOff}>
        {commandItem}
      </CommandGroup>
      {!isTrashed && (
        <>
          <hr className="ui-separator" />
          <Item
            data-danger
            icon={<Trash2 />}
            disabled={controller.isReadOnly || isMoveDisabled}
            onClick={closeThen(actions.moveToTrash)}
          >
            {t('editor.trashTooltip')}
          </Item>
        </>
      )}
    </Popover>
  )
}

interface ItemProps extends ComponentProps<'button'> {
  icon: ReactNode
  end?: ReactNode
}

function Item({ icon, end, children, ...rest }: ItemProps) {
  // The caller's props are spread first, so type and className here win and a className passed in
  // has no effect. Attributes such as aria-expanded and data-danger still reach the button.
  return (
    <button {...rest} type="button" className="ui-menu-item">
      {icon}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {end}
    </button>
  )
}
