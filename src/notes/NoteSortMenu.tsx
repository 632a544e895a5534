/*
 * Offers the sort orders of the note list and a switch for showing the update time. It holds no
 * state: a choice is combined with the current sort by `chooseNoteSort` and handed to `onChange`,
 * and the tick moves once the parent passes the new `value`.
 */
import { ArrowDown, ArrowDownWideNarrow, ArrowUp, Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem, MenuLabel, MenuSeparator } from '@/ui/Menu'
import { chooseNoteSort, type NoteListSort } from './noteSort'

interface NoteSortMenuProps {
  value: NoteListSort
  onChange(sort: NoteListSort): void
  isTimeShown: boolean
  onToggleTime(): void
}

/**
 * The menu shows the entries in this order. `as const` keeps `by` and `key` as literal types
 * instead of plain strings.
 */
const entries = [
  { by: 'manual', key: 'noteList.sortManual' },
  { by: 'updatedAt', key: 'noteList.sortUpdatedAt' },
  { by: 'createdAt', key: 'noteList.sortCreatedAt' },
  { by: 'title', key: 'noteList.sortTitle' },
] as const

export function NoteSortMenu({ value, onChange, isTimeShown, onToggleTime }: NoteSortMenuProps) {
  const { t } = useTranslation()
  // Capitalized because JSX takes a lowercase tag for an HTML element. The arrow is left out for
  // the manual order, which has no direction to show.
  const Direction = value.dir === 'asc' ? ArrowUp : ArrowDown
  return (
    <Menu
      align="end"
      trigger={
        <IconButton
          label={t('noteList.sortBy')}
          className={value.by === 'manual' ? undefined : 'bg-active text-accent-strong'}
        >
          <ArrowDownWideNarrow />
        </IconButton>
      }
    >
      <MenuLabel>{t('noteList.sortBy')}</MenuLabel>
      {entries.map(({ by, key }) => (
        <MenuItem
          key={by}
          icon={<Check className={by === value.by ? 'text-accent-strong' : 'invisible'} />}
          aria-current={by === value.by || undefined}
          onSelect={() => onChange(chooseNoteSort(value, by))}
        >
          {t(key)}
          {by === value.by && by !== 'manual' && (
            <span className="ml-2 text-quaternary text-xs">
              <Direction className="-mt-0.5 mr-0.5 inline size-3" />
              {t(value.dir === 'asc' ? 'noteList.sortAsc' : 'noteList.sortDesc')}
            </span>
          )}
        </MenuItem>
      ))}
      <MenuSeparator />
      <MenuItem
        role="menuitemcheckbox"
        aria-checked={isTimeShown}
        icon={<Check className={isTimeShown ? 'text-accent-strong' : 'invisible'} />}
        onSelect={(event) => {
          // Keeps the menu open, so that the user sees the tick change. Choosing a sort order
          // doesn't do this.
          event.preventDefault()
          onToggleTime()
        }}
      >
        {t('noteList.showUpdatedTime')}
      </MenuItem>
    </Menu>
  )
}
