/*
 * Offers a menu for a new note in up to two steps: first the format, then a notebook if one has to
 * be chosen. The stored format doubles as the current step, with null for the format entries and a
 * value for the notebook list. Creating the note is left to the actions passed in, and their
 * answer to the chosen format decides whether the menu closes or goes on to the second step.
 */
import clsx from 'clsx'
import { FileText, Hash, Plus } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ContentFormat } from '@/api/records'
import { listUnlockedNotebooks } from '@/notes/lockedNotebooks'
import { labelNotebooks } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { Popover } from '@/ui/Popover'
import { ScrollArea } from '@/ui/ScrollArea'
import type { NoteTabs } from './useNoteTabs'
import '../texts'

/** Creates a note in a new tab. If no notebook is selected, the menu asks for one. */
export function NewTabButton({ actions }: { actions: NoteTabs }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Set only after createInCurrentNotebook has answered "ask", and then kept until a notebook is
  // chosen.
  const [format, setFormat] = useState<ContentFormat | null>(null)
  const toggleMenu = (next: boolean) => {
    setOpen(next)
    // Choosing a notebook closes the menu but leaves the format set. Without this reset, the next
    // opening would start at the notebook list instead of the formats.
    if (next) setFormat(null)
  }

  const selectFormat = (selectedFormat: ContentFormat) => {
    // With any answer but "ask" there is nothing left to choose, so the menu closes without
    // waiting for the note.
    if (actions.createInCurrentNotebook(selectedFormat) === 'ask') setFormat(selectedFormat)
    else setOpen(false)
  }
  return (
    <Popover
      open={isOpen}
      onOpenChange={toggleMenu}
      label={t(format ? 'common.selectNotebook' : 'editorTabs.newDocument')}
      trigger={
        <IconButton
          label={t('editorTabs.newDocument')}
          disabled={actions.isCreating}
          className={clsx('mx-1 self-center', actions.isCreating && 'animate-pulse')}
        >
          <Plus />
        </IconButton>
      }
      className="w-[244px] p-[5px]!"
    >
      {format ? (
        <NotebookList
          onSelect={(notebookId) => {
            // The menu closes before the note exists. Meanwhile isCreating disables the button and
            // makes it pulse.
            setOpen(false)
            void actions.create(format, notebookId)
          }}
        />
      ) : (
        <>
          <NewNoteMenuItem
            icon={<FileText />}
            label={t('editorTabs.newRichTextNote')}
            description={t('editorTabs.richTextEditor')}
            onSelect={() => selectFormat('tiptap-json')}
          />
          <NewNoteMenuItem
            icon={<Hash />}
            label={t('editorTabs.newMarkdownNote')}
            description={t('editorTabs.markdownEditor')}
            onSelect={() => selectFormat('markdown')}
          />
        </>
      )}
    </Popover>
  )
}

interface NewNoteMenuItemProps {
  icon: ReactNode
  label: string
  description: string
  onSelect(): void
}

/**
 * Both format entries share this layout. The label and the description are each cut off at one
 * line, so a long translation can't change the height of an entry.
 */
function NewNoteMenuItem({ icon, label, description, onSelect }: NewNoteMenuItemProps) {
  return (
    <button type="button" onClick={onSelect} className="ui-menu-item">
      {icon}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{label}</span>
        <span className="block truncate text-quaternary text-xs">{description}</span>
      </span>
    </button>
  )
}

/**
 * Takes the place of the format entries inside the same popover. The first notebook gets the
 * focus, since the entry that had it is gone.
 */
function NotebookList({ onSelect }: { onSelect(notebookId: string): void }) {
  const { t } = useTranslation()
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  // Built from the full list, before it is narrowed down below, and looked up by id. A notebook
  // without a label falls back to its name.
  const labels = labelNotebooks(notebooks)
  // The order follows the label that is shown, not the name. The sort works on the new array from
  // map, so the notebooks in the store keep their order.
  const entries = listUnlockedNotebooks(notebooks)
    .map(({ id, name, icon }) => ({ id, icon, label: labels.get(id) || name }))
    .sort((a, b) => a.label.localeCompare(b.label))
  return (
    <>
      <h2 className="px-2.5 pt-1.5 font-medium">{t('common.selectNotebook')}</h2>
      <p className="px-2.5 pb-1.5 text-quaternary text-xs">{t('common.selectNotebookHint')}</p>
      <ScrollArea className="max-h-64">
        {entries.map(({ id, icon, label }, index) => (
          <button
            key={id}
            type="button"
            title={label}
            // biome-ignore lint/a11y/noAutofocus: this list replaces the menu entry that had the focus
            autoFocus={index === 0}
            onClick={() => onSelect(id)}
            className="ui-menu-item"
          >
            <span aria-hidden>{icon || '📁'}</span>
            <span className="min-w-0 flex-1 truncate">{label}</span>
          </button>
        ))}
      </ScrollArea>
    </>
  )
}
