/*
 * Shows the block that a note link points to as a button that opens the link, or a notice while
 * there is no block to show. The states are checked in a fixed order, and each returns early.
 */
import { CloudOff, Quote, TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Spinner } from '@/ui/Spinner'
import { openNoteLink } from './openNoteLink'
import { useNoteLinkResolution } from './useNoteLinkResolution'
import '@/editor/texts'

export function BlockEmbedCard({ href }: { href: string }) {
  const { t } = useTranslation()
  const { isLoading, data, isWaiting } = useNoteLinkResolution(href)
  if (isLoading) {
    return (
      <div className="block-embed-card text-tertiary">
        <span>
          <Spinner /> {t('embed.loading')}
        </span>
      </div>
    )
  }
  // Must come before the check for a missing block, or an embed that is merely waiting would be
  // reported as missing.
  if (isWaiting) {
    return (
      <div className="block-embed-card text-tertiary">
        <span>
          <CloudOff /> {t('embed.notLoaded')}
        </span>
      </div>
    )
  }
  // Covers both an absent result and a result without the block; below this, `data.block` is
  // certain to exist.
  if (!data?.block) {
    return (
      <div className="block-embed-card text-warning">
        <span>
          <TriangleAlert /> {t('embed.missing')}
        </span>
      </div>
    )
  }
  return (
    <button type="button" onClick={() => openNoteLink(href)} className="block-embed-card">
      <span className="block-embed-source">
        <Quote /> {data.note.title || t('links.untitled')} · {data.block.blockType}
      </span>
      <span className="whitespace-pre-wrap">{data.block.plainText || t('embed.empty')}</span>
    </button>
  )
}
