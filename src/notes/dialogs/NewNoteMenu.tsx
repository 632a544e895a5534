/*
 * Shows a menu with the kinds of notes that can be created, each with a name and a short
 * description. It creates nothing itself: picking an entry passes its kind to `onPick`, and the
 * parent does the rest.
 */
import { FileCode, FileInput, FileText } from 'lucide-react'
import type { ReactElement } from 'react'
import { useTranslation } from 'react-i18next'
import { Menu, MenuItem } from '@/ui/Menu'
import type { NoteCreateKind } from '../commands/createNote'

interface NewNoteMenuProps {
  trigger: ReactElement
  onPick(kind: NoteCreateKind): void
  open?: boolean
  onOpenChange?(open: boolean): void
}

/**
 * The order here is the order in the menu. Each `key` needs a second text with the suffix `Desc`,
 * such as `notes.create.wordDesc`.
 */
const kinds = [
  { kind: 'normal', Icon: FileText, key: 'notes.create.richText' },
  { kind: 'markdown', Icon: FileCode, key: 'notes.create.markdown' },
  { kind: 'word', Icon: FileInput, key: 'notes.create.word' },
] as const

export function NewNoteMenu({ trigger, onPick, open, onOpenChange }: NewNoteMenuProps) {
  const { t } = useTranslation()
  return (
    <Menu align="end" trigger={trigger} open={open} onOpenChange={onOpenChange}>
      {kinds.map(({ kind, Icon, key }) => (
        <MenuItem key={kind} icon={<Icon />} onSelect={() => onPick(kind)}>
          <span className="block truncate text-primary">{t(key)}</span>
          <span className="block truncate text-tertiary text-xs">{t(`${key}Desc`)}</span>
        </MenuItem>
      ))}
    </Menu>
  )
}
