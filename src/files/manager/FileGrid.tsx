/*
 * Shows files as square cards with a preview, a name and a size. `FileGrid` reduces the shared
 * manager state to a few values per card, and a card reports clicks through `commands`. In
 * selection mode a click toggles the file and a checkbox replaces the tools; otherwise a click
 * opens the file, and buttons for download and copying appear where its addresses permit them. A
 * preview that can't load falls back step by step to an icon.
 */
import clsx from 'clsx'
import { Check, ChevronDown, Copy, Download } from 'lucide-react'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveAttachmentUrl } from '@/api'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import type { LibraryFile } from '@/api/routes/files'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem } from '@/ui/Menu'
import { Spinner } from '@/ui/Spinner'
import { FileTypeIcon } from '../FileTypeIcon'
import { formatFileSize } from '../formats'
import { getImageLinkFormatLabel, type ImageLinkFormat, imageLinkFormats } from '../links'
import type { FileManagerState } from './useFileManager'
import '../texts'

export interface FileViewProps {
  items: readonly LibraryFile[]
  /**
   * The whole state is passed in, so several grids on one page, such as one per group, share the
   * selection and the open file.
   */
  state: FileManagerState
}

/**
 * Cards get plain flags instead of the whole state. If another file is opened, only the flags of
 * the old and the new card differ, so `memo` can skip the rest.
 */
interface FileCardProps {
  item: LibraryFile
  /**
   * The click handler picks `toggle` or `open` and calls it detached from this object, so these
   * functions must not depend on `this`. The object should also keep its identity between renders,
   * or `memo` has no effect.
   */
  commands: FileManagerState['commands']
  open: boolean
  isCopied: boolean
  isDownloading: boolean
  isSelecting: boolean
  selected: boolean
  /**
   * Keeps the tools visible instead of hiding them until needed, and marks the card with a badge.
   * The format menu still requires a `directUrl`.
   */
  isImageHostMode: boolean
}

export function FileGrid({ items, state }: FileViewProps) {
  return (
    <ul className="mt-1 mb-4 grid grid-cols-[repeat(auto-fill,minmax(140px,1fr))] gap-3.5 max-md:gap-x-3 max-md:gap-y-4">
      {items.map((item) => (
        <FileCard
          key={item.id}
          item={item}
          commands={state.commands}
          open={state.openId === item.id}
          isCopied={state.copiedId === item.id}
          isDownloading={state.downloadingId === item.id}
          isSelecting={state.isSelecting}
          selected={state.selectedIds.has(item.id)}
          isImageHostMode={state.isImageHostMode}
        />
      ))}
    </ul>
  )
}

/**
 * The props are compared shallowly, so an `item` that is changed in place would not be drawn
 * again. Changes such as a new name need a new object.
 */
const FileCard = memo(function FileCard({
  item,
  commands,
  open,
  isCopied,
  isDownloading,
  isSelecting,
  selected,
  isImageHostMode,
}: FileCardProps) {
  const { t } = useTranslation()
  return (
    <li title={item.filename} data-file-id={item.id} className="ui-host relative min-w-0">
      <button
        type="button"
        aria-label={item.filename}
        aria-pressed={isSelecting ? selected : undefined}
        onClick={() => (isSelecting ? commands.toggle : commands.open)(item.id)}
        className="block w-full rounded-card text-left"
      >
        <span
          className={clsx(
            'relative mb-[7px] flex aspect-square flex-col items-center justify-center gap-1.5 overflow-hidden rounded-card bg-surface text-tertiary',
            'after:absolute after:inset-0 after:rounded-card after:shadow-[inset_0_0_0_1px_var(--color-border)]',
            (open || selected) && 'outline-2 outline-accent outline-offset-2',
          )}
        >
          <Preview item={item} />
          {isImageHostMode && (
            <span
              title={t('files.directLinkHint')}
              className="absolute bottom-1.5 left-1.5 z-1 rounded-[4px] bg-elevated px-1.5 py-0.5 font-medium text-2xs text-success"
            >
              {t('files.directLink')}
            </span>
          )}
        </span>
        <span className="block truncate font-medium text-sm">{item.filename}</span>
        <span className="block text-tertiary text-xs tabular-nums">{formatFileSize(item.size)}</span>
      </button>
      {isSelecting ? (
        <Checkbox
          checked={selected}
          aria-label={t(selected ? 'files.deselect' : 'files.select')}
          onCheckedChange={() => commands.toggle(item.id)}
          className="absolute top-2 left-2 z-1"
        />
      ) : (
        <span
          className={clsx(
            'absolute top-1.5 right-1.5 z-1 flex rounded-button bg-elevated shadow-sm',
            !isImageHostMode && 'ui-tools pointer-coarse:hidden',
          )}
        >
          {isDownloadAllowed(item.url) && (
            <IconButton
              label={t('files.download')}
              disabled={isDownloading}
              onClick={() => void commands.download(item)}
            >
              {isDownloading ? <Spinner /> : <Download />}
            </IconButton>
          )}
          {item.directUrl && (
            <IconButton
              label={isImageHostMode ? t('files.copyFormat', { format: 'URL' }) : t('files.copyLink')}
              onClick={() => void commands.copy(item)}
            >
              {isCopied ? <Check className="text-success" /> : <Copy />}
            </IconButton>
          )}
          {isImageHostMode && item.directUrl && <FormatMenu onChoose={(format) => void commands.copy(item, format)} />}
        </span>
      )}
    </li>
  )
})

/**
 * Offers the formats of `imageLinkFormats` in their order. The copy button beside it passes no
 * format and so leaves the choice to the `copy` command.
 */
function FormatMenu({ onChoose }: { onChoose(format: ImageLinkFormat): void }) {
  const { t } = useTranslation()
  return (
    <Menu
      align="end"
      trigger={
        <IconButton label={t('files.chooseFormat')} className="w-5! min-w-0!">
          <ChevronDown />
        </IconButton>
      }
    >
      {imageLinkFormats.map((format) => (
        <MenuItem key={format} onSelect={() => onChoose(format)}>
          {getImageLinkFormatLabel(format)}
        </MenuItem>
      ))}
    </Menu>
  )
}

/** Shows the thumbnail, or else the full image, or else an icon. */
function Preview({ item }: { item: LibraryFile }) {
  const { t } = useTranslation()
  const { category, thumbnailUrl, url, mimeType } = item
  // Counts the addresses that failed and serves as the index of the next one to try. It belongs to
  // the mounted card, so it starts at 0 again if the card is removed and shown later.
  const [failures, setFailures] = useState(0)
  // The `Set` removes a repeated address: without a thumbnail both entries are `url`, and a broken
  // image would otherwise be requested a second time. Other categories get no source and go
  // straight to the icon.
  const sources = category === 'image' ? [...new Set([thumbnailUrl ?? url, url])] : []
  const source = sources[failures]
  // With a thumbnail and a full image, the first error moves to index 1 and the second to index 2,
  // which is undefined and ends at the icon. The `key` gives every address its own `img` element.
  if (source) {
    return (
      <img
        key={source}
        src={resolveAttachmentUrl(source)}
        alt=""
        loading="lazy"
        decoding="async"
        fetchPriority="low"
        onError={() => setFailures(failures + 1)}
        className="size-full object-cover"
      />
    )
  }
  return (
    <>
      <FileTypeIcon mimeType={mimeType} className="size-6 stroke-[1.3]" />
      <span className="max-w-full truncate px-2 font-semibold text-2xs tracking-wider">
        {category === 'image' ? t('files.cannotLoad') : getTypeLabel(item)}
      </span>
    </>
  )
}

/** Returns a short type name such as "PDF" or "XLSX". */
function getTypeLabel({ filename, mimeType }: LibraryFile): string {
  // "report.v2.xlsx" gives "XLSX", as only the last part counts. A longer ending such as
  // ".markdown" doesn't match, so the second half of the MIME type is used, and "FILE" if there is
  // none.
  const extension = /\.([a-z0-9]{1,6})$/i.exec(filename)?.[1]
  return (extension ?? mimeType?.split('/')[1] ?? 'file').toUpperCase()
}
