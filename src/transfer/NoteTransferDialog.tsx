/*
 * Shows the dialog that copies or moves notes from one space to another. The state of the transfer
 * comes from a single useNoteTransfer call, whose result is passed whole to the source list, the
 * target form and the outcome box. The user selects notes and a notebook, then starts a check; its
 * preview decides through `canExecute` whether the run button works. After a run, the result takes
 * the place of the preview. While a check or run is in progress, the inputs that affect the
 * transfer are disabled.
 */
import clsx from 'clsx'
import { ArrowLeftRight } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatArchiveSize } from '@/lib/formatBytes'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { ChoiceCards } from '@/ui/ChoiceCards'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, Field } from '@/ui/Field'
import { IconText } from '@/ui/IconText'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { VirtualRows } from '@/ui/VirtualRows'
import { filterNotes, type ListedNote } from './transferNotes'
import { type NoteTransfer, type TransferMode, useNoteTransfer } from './useNoteTransfer'
import './texts'

/** `h-11` in pixels. */
const rowHeight = 44
/**
 * Background classes of the outcome box. The keys also define which tones Box accepts.
 */
const tones = { success: 'bg-success-muted', danger: 'bg-danger-muted' }

/** Copies or moves notes between spaces. The notes are on the left, the target on the right. */
export function NoteTransferDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  // Called once, here, so that the panels below share one selection, preview and result.
  const transfer = useNoteTransfer()
  // `running` is null when idle, otherwise `check` or `run`. Closing is blocked just during `run`;
  // a check may be left at any time.
  const { targetSpaces, selectedNoteIds, notebookId, mode, preview, running } = transfer
  // The filled button marks the next step: it is the check until a preview allows execution, then
  // the run. The check needs at least one note and a notebook. Without any target space, a
  // sentence replaces both panels, but the footer stays so that the dialog can be closed.
  return (
    <Dialog
      open
      size="lg"
      data-swipe-blocker="note-transfer"
      dismissible={running !== 'run'}
      onOpenChange={onClose}
      icon={<ArrowLeftRight />}
      title={t('noteTransfer.title')}
      description={t('noteTransfer.subtitle')}
      footer={
        <>
          <span className="mr-auto text-faint text-sm max-md:hidden">{t('noteTransfer.footer')}</span>
          <Button variant="outline" disabled={running === 'run'} onClick={onClose}>
            {t('common.close')}
          </Button>
          <Button
            variant={preview?.canExecute ? 'outline' : 'default'}
            busy={running === 'check'}
            disabled={running !== null || selectedNoteIds.size === 0 || !notebookId}
            onClick={transfer.check}
          >
            {t('noteTransfer.check')}
          </Button>
          <Button
            variant={preview?.canExecute ? 'default' : 'outline'}
            busy={running === 'run'}
            disabled={running !== null || !preview?.canExecute}
            onClick={transfer.run}
          >
            {t(mode === 'move' ? 'noteTransfer.runMove' : 'noteTransfer.runCopy')}
          </Button>
        </>
      }
    >
      {targetSpaces.length === 0 ? (
        <p className="py-6 text-center text-tertiary">{t('noteTransfer.noSpaces')}</p>
      ) : (
        <div className="grid gap-5 md:grid-cols-2">
          <Source transfer={transfer} />
          <div className="flex min-w-0 flex-col gap-4">
            <Target transfer={transfer} />
            <ErrorLine text={transfer.error} />
            <Outcome transfer={transfer} />
          </div>
        </div>
      )}
    </Dialog>
  )
}

/**
 * The left side: source space, search, and the list of notes. The search text is local and changes
 * what is listed, not what is selected, so a selected note stays selected when the search hides
 * it.
 */
function Source({ transfer }: { transfer: NoteTransfer }) {
  const { t } = useTranslation()
  // `notes` is null while loading, which the list below shows differently from an empty result.
  const { notes, selectedNoteIds, setSelectedNoteIds, mode, running } = transfer
  const [query, setQuery] = useState('')
  // The scrolling element, which VirtualRows needs in order to work out which rows are in view.
  const scroller = useRef<HTMLDivElement>(null)
  const matches = filterNotes(notes ?? [], query)
  // Notes with unsent changes can't be chosen in either mode. Locked notes can be copied, but not
  // moved.
  const canSelect = (note: ListedNote) => !note.hasUnsentChanges && !(mode === 'move' && note.isLocked)

  // Works on a copy, because React wouldn't notice a change inside the same Set. `delete` returns
  // whether the id was present: with a and b selected, toggling b leaves a, while toggling c finds
  // nothing to delete and adds it.
  const toggle = (id: string) => {
    const next = new Set(selectedNoteIds)
    if (!next.delete(id)) next.add(id)
    setSelectedNoteIds(next)
  }

  // Covers the notes that match the search, and replaces the selection instead of adding to it.
  // With a selected and a search that shows b and c, the first press selects b and c, the second
  // clears the selection. Locked notes are skipped even when copying, so they have to be ticked
  // one by one.
  const toggleAll = () => {
    const all = matches.filter((note) => !note.isLocked && canSelect(note)).map(({ id }) => id)
    const areAllSelected = all.length > 0 && all.every((id) => selectedNoteIds.has(id))
    setSelectedNoteIds(new Set(areAllSelected ? [] : all))
  }

  // Draws one row for VirtualRows, which asks by index.
  const renderRow = (index: number) => {
    const note = matches[index]
    // Satisfies the type of an indexed access, and draws nothing if the index is past the end of a
    // list that a search has shortened.
    if (!note) return null
    // The class `h-11` has to agree with `rowHeight`, or rows would be drawn at the wrong offsets.
    // `!!` makes the lock flag a boolean, since React would print a 0. A running transfer disables
    // the row without dimming it; dimming is kept for notes that can't be chosen.
    return (
      <Checkbox
        key={note.id}
        checked={selectedNoteIds.has(note.id)}
        disabled={!canSelect(note) || running !== null}
        label={
          <>
            <span className="min-w-0 flex-1">
              <span className="block truncate text-primary">
                <IconText text={note.title || t('common.untitled')} />
              </span>
              <span className="block truncate text-faint text-xs">
                <IconText text={note.path || t('noteTransfer.unknownNotebook')} />
              </span>
            </span>
            {note.hasUnsentChanges && <Badge tone="warning">{t('noteTransfer.waiting')}</Badge>}
            {!!note.isLocked && <Badge>{t('noteTransfer.locked')}</Badge>}
          </>
        }
        onCheckedChange={() => toggle(note.id)}
        className={clsx('h-11 w-full px-2.5', canSelect(note) ? 'hover:bg-hover' : 'opacity-60')}
      />
    )
  }
  // The counter compares the selection with all notes of the space, not with the search results.
  // The list box has a fixed height in its three states (loading, nothing found, rows), so the
  // layout doesn't jump while typing.
  return (
    <section className="flex min-w-0 flex-col gap-3">
      <SpaceField
        label={t('noteTransfer.source')}
        spaces={transfer.spaces}
        value={transfer.sourceId}
        disabled={running !== null}
        onChange={transfer.setSourceId}
      />
      <SearchField label={t('noteTransfer.search')} value={query} onChange={setQuery} />
      <div className="flex items-center justify-between gap-2 text-sm text-tertiary">
        <span>
          {t('noteTransfer.chosen')} {selectedNoteIds.size} / {notes?.length ?? 0}
        </span>
        <Button size="sm" variant="ghost" disabled={running !== null || matches.length === 0} onClick={toggleAll}>
          {t('noteTransfer.chooseAll')}
        </Button>
      </div>
      <div
        ref={scroller}
        className="h-72 overflow-y-auto overscroll-contain rounded-card border border-line max-md:h-56"
      >
        {notes === null ? (
          <p className="flex h-full items-center justify-center gap-2 text-tertiary">
            <Spinner /> {t('noteTransfer.loading')}
          </p>
        ) : matches.length === 0 ? (
          <p className="flex h-full items-center justify-center text-tertiary">{t('noteTransfer.none')}</p>
        ) : (
          <VirtualRows count={matches.length} rowHeight={rowHeight} scroller={scroller} row={renderRow} />
        )}
      </div>
    </section>
  )
}

/**
 * The right side: target space, notebook, mode and options. Its values live in the shared transfer
 * state; nothing is kept here.
 */
function Target({ transfer }: { transfer: NoteTransfer }) {
  const { t } = useTranslation()
  // As with the notes, null means that the notebooks are still loading, and an empty array that
  // the space has none.
  const { notebooks, notebookId, mode, running } = transfer
  // The notebook field is disabled in both of those cases, and its placeholder tells them apart.
  // The mode cards get no `disabled` property, so the surrounding fieldset disables their native
  // controls during a check or run. The mode values are also the ends of translation keys, so a
  // new mode needs a text of the same name.
  return (
    <>
      <SpaceField
        label={t('noteTransfer.target')}
        spaces={transfer.targetSpaces}
        value={transfer.targetId}
        disabled={running !== null}
        onChange={transfer.setTargetId}
      />
      <Field label={t('noteTransfer.targetNotebook')}>
        {(id) => (
          <Select
            id={id}
            value={notebookId}
            disabled={running !== null || !notebooks?.length}
            placeholder={t(notebooks === null ? 'noteTransfer.loading' : 'noteTransfer.noTarget')}
            options={(notebooks ?? []).map(({ id: value, path }) => ({ value, label: <IconText text={path} /> }))}
            onValueChange={transfer.setNotebookId}
          />
        )}
      </Field>
      <fieldset disabled={running !== null}>
        <ChoiceCards
          label={t('noteTransfer.mode')}
          value={mode}
          onChange={transfer.setMode}
          cards={(['copy', 'move'] satisfies TransferMode[]).map((value) => ({
            value,
            label: t(`noteTransfer.${value}`),
          }))}
        />
      </fieldset>
      <div className="flex flex-wrap gap-x-5 gap-y-2">
        <Checkbox
          label={t('noteTransfer.attachments')}
          checked={transfer.includeAttachments}
          disabled={running !== null}
          onCheckedChange={transfer.setIncludeAttachments}
        />
        <Checkbox
          label={t('noteTransfer.tags')}
          checked={transfer.includeTags}
          disabled={running !== null}
          onCheckedChange={transfer.setIncludeTags}
        />
      </div>
      {mode === 'move' && <p className="text-sm text-tertiary">{t('noteTransfer.moveNotice')}</p>}
    </>
  )
}

/**
 * Properties of the space picker, which the source and target sides share.
 */
interface SpaceFieldProps {
  label: string
  /**
   * The icon may be missing, null or empty; each of these leads to the default icon.
   */
  spaces: readonly { id: string; name: string; icon?: string | null }[]
  value: string
  disabled: boolean
  /**
   * Receives the id of the chosen space, not the space itself.
   */
  onChange(id: string): void
}

/**
 * Field supplies the id that ties its label to the select. The icon is joined to the name as plain
 * text, and IconText draws the two together.
 */
function SpaceField({ label, spaces, value, disabled, onChange }: SpaceFieldProps) {
  return (
    <Field label={label}>
      {(id) => (
        <Select
          id={id}
          value={value}
          disabled={disabled}
          options={spaces.map((space) => ({
            value: space.id,
            label: <IconText text={`${space.icon || '🏢'} ${space.name}`} />,
          }))}
          onValueChange={onChange}
        />
      )}
    </Field>
  )
}

/**
 * Shows the latest outcome: the result of a run if there is one, otherwise the preview of a check,
 * otherwise nothing.
 */
function Outcome({ transfer }: { transfer: NoteTransfer }) {
  const { t } = useTranslation()
  const { preview, result } = transfer
  // Comes before the preview, because a preview may still be present after a run and would hide
  // the result.
  if (result) {
    const { copiedNoteCount: notes, copiedAttachmentCount: files, movedSourceNoteCount: moved } = result
    // Uses the mode stored in the result, not the one selected in the form, so the text describes
    // what was actually done even if the cards show something else.
    const isMove = result.mode === 'move'
    return (
      <Box tone="success" title={t('noteTransfer.done')}>
        {t('noteTransfer.created', { notes, files })}
        {isMove ? t('noteTransfer.originalsInTrash', { moved }) : t('noteTransfer.originalsStay')}
      </Box>
    )
  }
  if (!preview) return null
  // Pairs of label and value. The label is also the React key, so two figures must not have the
  // same label.
  const figures = [
    [t('noteTransfer.noteCount'), preview.noteCount],
    [t('noteTransfer.tagCount'), preview.tagCount],
    [t('noteTransfer.fileCount'), preview.attachmentCount],
    [t('noteTransfer.size'), formatArchiveSize(preview.attachmentBytes)],
  ]
  // A preview that can't be executed is shown in the danger tone, with its blockers in red. Their
  // key joins code and message, so that blockers with the same code but different messages stay
  // distinct. Warnings are plain strings, listed in either case, and serve as their own keys.
  return (
    <Box
      tone={preview.canExecute ? 'success' : 'danger'}
      title={t(preview.canExecute ? 'noteTransfer.passed' : 'noteTransfer.notPassed')}
    >
      <p className="flex flex-wrap gap-x-4">
        {figures.map(([label, value]) => (
          <span key={label}>
            {label}
            {value}
          </span>
        ))}
      </p>
      {preview.blockers.map(({ code, message }) => (
        <p key={`${code} ${message}`} className="text-danger">
          • {message}
        </p>
      ))}
      {preview.warnings.map((warning) => (
        <p key={warning}>• {warning}</p>
      ))}
    </Box>
  )
}

/**
 * The frame around a preview or result. The role `status` lets screen readers announce it without
 * moving the focus.
 */
function Box({ tone, title, children }: { tone: keyof typeof tones; title: string; children: ReactNode }) {
  // Gives the effect below the element to scroll to. With `nearest`, a box that is already fully
  // visible doesn't move.
  const box = useRef<HTMLDivElement>(null)
  // On phones, it is below the button, and may be out of view.
  useEffect(() => {
    // `void`: newer browsers return a promise, which an effect must not return.
    void box.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  return (
    <div
      ref={box}
      role="status"
      className={clsx('flex flex-col gap-1 rounded-card px-3 py-2 text-secondary text-sm', tones[tone])}
    >
      <strong className="font-semibold text-primary">{title}</strong>
      {children}
    </div>
  )
}
