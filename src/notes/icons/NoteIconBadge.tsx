import { IconText } from '@/ui/IconText'
import { useNoteIcon } from './noteIcons'

/** The note's icon, shown before the title on its card. */
export function NoteIconBadge({ noteId, label }: { noteId: string; label: string }) {
  const icon = useNoteIcon(noteId)
  if (!icon) return null
  return (
    <span
      role="img"
      aria-label={label}
      data-sorna-note-icon-badge="1"
      className="max-w-24 shrink-0 select-none overflow-clip whitespace-nowrap text-md"
    >
      <IconText text={icon} />
    </span>
  )
}
