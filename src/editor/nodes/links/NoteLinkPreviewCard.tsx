/*
 * Draws the content of a note link preview: a spinner, a warning for a missing target, or a button
 * that shows the note and opens the link. Which one appears depends on the resolution of the
 * address alone. The floating panel and its position belong to the component that renders the
 * card.
 */
import clsx from 'clsx'
import { FileText, Link2, Quote, TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Spinner } from '@/ui/Spinner'
import { openNoteLink } from './openNoteLink'
import { useNoteLinkResolution } from './useNoteLinkResolution'
import '@/editor/texts'

/**
 * `compact` changes only the block text, which is cut after two lines instead of three.
 */
export function NoteLinkPreviewCard({ href, compact = false }: { href: string; compact?: boolean }) {
  const { t } = useTranslation()
  const { isLoading, data, isWaiting } = useNoteLinkResolution(href)
  // Must come before the check for data: a target that is still waited for has none yet and would
  // be reported as missing.
  if (isLoading || isWaiting) {
    return (
      <span className="flex items-center gap-2 p-3 text-sm text-tertiary">
        <Spinner /> {t('links.loadingPreview')}
      </span>
    )
  }
  if (!data) {
    return (
      <span className="flex items-center gap-2 p-3 text-sm text-warning">
        <TriangleAlert className="size-4" /> {t('links.missing')}
      </span>
    )
  }
  // A link to a block quotes that block; the note's excerpt appears only if there is no block.
  const { note, block } = data
  // HTML allows only phrasing content in a button, so the rows are spans displayed as blocks.
  return (
    <button
      type="button"
      onClick={() => openNoteLink(href)}
      className="flex w-full items-start gap-2.5 rounded-card p-3 text-left text-base hover:bg-hover"
    >
      <FileText className="mt-0.5 size-4 shrink-0 text-tertiary" />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5 font-semibold text-primary">
          <span className="truncate">{note.title || t('links.untitled')}</span>
          <Link2 className="size-3 shrink-0 text-faint" />
        </span>
        <span className="block truncate text-tertiary text-xs">{note.notebookName || t('links.unknownNotebook')}</span>
        {block && (
          <span className="mt-2 block rounded-button bg-surface px-2.5 py-2">
            <span className="flex items-center gap-1 text-2xs text-quaternary uppercase">
              <Quote className="size-3" /> {block.blockType}
            </span>
            <span className={clsx('block text-secondary text-sm', compact ? 'line-clamp-2' : 'line-clamp-3')}>
              {block.plainText || t('embed.empty')}
            </span>
          </span>
        )}
        {!block && note.excerpt && <span className="mt-1.5 line-clamp-3 text-secondary text-sm">{note.excerpt}</span>}
      </span>
    </button>
  )
}
