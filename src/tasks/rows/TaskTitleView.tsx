/*
 * Turns a task title into inline content. The title is split by `readTitleParts`, and each part is
 * rendered as text, a picture or a link that opens in a new tab. `compact` is handed down from the
 * title to its pictures, so the line limit and the image size change together.
 */
import clsx from 'clsx'
import { ImageOff } from 'lucide-react'
import { Fragment } from 'react'
import { readTitleParts, type TitlePart, titleText } from './titleParts'
import { useTaskPicture } from './useTaskPicture'

interface TaskTitleViewProps {
  title: string
  /** For lists: small images and at most two lines. */
  compact?: boolean
  isCompleted?: boolean
}

export function TaskTitleView({ title, compact = false, isCompleted = false }: TaskTitleViewProps) {
  return (
    <span
      title={compact ? titleText(title) : undefined}
      className={clsx(
        'min-w-0 break-words',
        compact ? 'line-clamp-2' : 'whitespace-pre-wrap',
        isCompleted && 'text-tertiary line-through decoration-faint',
      )}
    >
      {readTitleParts(title).map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: parts have no other id than their position
        <Fragment key={index}>
          <Part part={part} compact={compact} />
        </Fragment>
      ))}
    </span>
  )
}

function Part({ part, compact }: { part: TitlePart; compact: boolean }) {
  // React escapes the string, so markup typed into a title appears as characters.
  if (part.kind === 'text') return part.text
  if (part.kind === 'picture') return <Picture id={part.id} label={part.text} compact={compact} />
  return (
    <a
      href={part.href}
      target="_blank"
      rel="noreferrer noopener"
      onClick={(event) => event.stopPropagation()}
      className="relative z-10 text-accent-strong hover:underline"
    >
      {part.text}
    </a>
  )
}

function Picture({ id, label, compact }: { id: string; label: string; compact: boolean }) {
  const url = useTaskPicture(id)
  const size = compact
    ? 'mr-1 inline-block size-5 rounded-[3px] object-cover align-[-5px]'
    : 'my-1 block max-h-56 rounded-card'
  // `url` is undefined both while loading and after a failure, so the icon stands for either, with
  // the label as its accessible name.
  if (!url) return <ImageOff aria-label={label} className="mr-1 inline size-4 text-faint" />
  return <img src={url} alt={label} className={size} />
}
