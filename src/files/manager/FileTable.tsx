/*
 * Shows library files as a table with one row per file, whose columns drop out as the container
 * narrows. Neither the table nor its rows keep state: the ids and the selection set held by the
 * file manager become booleans for each row, and user actions go back through its commands. Rows
 * are memoized, so a change such as a finished download can render just the rows it touches. A
 * click on a row opens the file or toggles its selection, so controls inside a row must stop their
 * clicks from bubbling.
 */
import clsx from 'clsx'
import { ArrowUpRight, Check, Download, Link, Trash2 } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveAttachmentUrl } from '@/api'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import type { LibraryFile } from '@/api/routes/files'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import { FileTypeIcon } from '../FileTypeIcon'
import { formatFileSize, formatServerDateTime } from '../formats'
import type { FileViewProps } from './FileGrid'
import type { FileManagerState } from './useFileManager'
import '../texts'

interface FileTableProps extends FileViewProps {
  onJumpToNote(noteId: string): void
}

/**
 * Booleans instead of the ids they come from keep the props of unaffected rows equal. When
 * `copiedId` moves from one file to another, `isCopied` changes for those two rows alone, while
 * passing the id itself would change the props of every row.
 */
interface FileRowProps {
  item: LibraryFile
  commands: FileManagerState['commands']
  onJumpToNote(noteId: string): void
  open: boolean
  isCopied: boolean
  isDownloading: boolean
  isSelecting: boolean
  selected: boolean
}

export function FileTable({ items, state, onJumpToNote }: FileTableProps) {
  const { t } = useTranslation()
  const { isSelecting } = state
  const hiddenLabel = (name: string) => <span className="sr-only">{name}</span>
  // `table-fixed` takes the widths from the heading row, so the name column, the only one without
  // a width, gets the remaining space. The extra 16px and the negative margins cancel the cell
  // padding at both edges.
  return (
    <div className="@container">
      <table className="-mx-2 mb-4 w-[calc(100%+16px)] table-fixed border-collapse">
        <thead>
          <tr className="h-8 text-left text-tertiary text-xs [&>th]:px-2 [&>th]:font-semibold">
            {isSelecting && <th className="w-8">{hiddenLabel(t('files.select'))}</th>}
            <th className="w-12">{hiddenLabel(t('files.type'))}</th>
            <th>{t('files.name')}</th>
            <th className="w-32 @max-5xl:hidden">{t('files.type')}</th>
            <th className="w-20 text-right @max-xl:w-16">{t('files.size')}</th>
            <th className="w-60 pl-6! @max-3xl:hidden">{t('files.source')}</th>
            <th className="w-34 text-right @max-xl:hidden">{t('files.uploadedAt')}</th>
            <th className="w-25 @max-xl:w-23 pointer-coarse:w-31">{hiddenLabel(t('files.view'))}</th>
          </tr>
        </thead>
        <tbody>
          {items.map((item) => (
            <FileRow
              key={item.id}
              item={item}
              commands={state.commands}
              onJumpToNote={onJumpToNote}
              open={state.openId === item.id}
              isCopied={state.copiedId === item.id}
              isDownloading={state.downloadingId === item.id}
              isSelecting={isSelecting}
              selected={state.selectedIds.has(item.id)}
            />
          ))}
        </tbody>
      </table>
    </div>
  )
}

/**
 * `memo` compares props by identity, so a row is skipped only while `item`, `commands` and
 * `onJumpToNote` are the same objects as in the last render.
 */
const FileRow = memo(function FileRow({
  item,
  commands,
  onJumpToNote,
  open,
  isCopied,
  isDownloading,
  isSelecting,
  selected,
}: FileRowProps) {
  const { t } = useTranslation()
  const { id, filename, mimeType, size, createdAt, category, thumbnailUrl, url, primaryNote } = item
  // The chosen command is called detached from `commands`, so `toggle` and `open` must not depend
  // on `this`.
  const openOrToggle = () => (isSelecting ? commands.toggle : commands.open)(id)
  // Cells have to hide under the same conditions as their headings in `FileTable`, both for the
  // container widths and for `isSelecting`. Otherwise the cells after them would move under the
  // wrong headings.
  return (
    // Keyboard users can press the file name, which is a button.
    <tr
      data-file-id={id}
      onClick={openOrToggle}
      className={clsx(
        'h-11 border-line border-t text-sm text-tertiary hover:bg-hover [&>td]:px-2',
        (selected || open) && 'bg-active',
      )}
    >
      {isSelecting && (
        <td>
          <ClickBoundary>
            <Checkbox checked={selected} aria-label={filename} onCheckedChange={() => commands.toggle(id)} />
          </ClickBoundary>
        </td>
      )}
      <td>
        <span className="grid size-8 place-items-center overflow-hidden rounded-[5px] bg-surface">
          {category === 'image' ? (
            <img
              src={resolveAttachmentUrl(thumbnailUrl ?? url)}
              alt=""
              loading="lazy"
              className="size-full object-cover"
            />
          ) : (
            <FileTypeIcon mimeType={mimeType} className="size-[18px] stroke-[1.4]" />
          )}
        </span>
      </td>
      <td>
        <button
          type="button"
          title={filename}
          onClick={(event) => {
            // Without this the row's handler would run as well, and in selection mode the second
            // toggle would undo the first.
            event.stopPropagation()
            openOrToggle()
          }}
          className="block max-w-full truncate font-medium text-base text-primary"
        >
          {filename}
        </button>
      </td>
      <td className="truncate font-mono text-xs @max-5xl:hidden">{mimeType || '-'}</td>
      <td className="whitespace-nowrap text-right tabular-nums">{formatFileSize(size)}</td>
      <td className="pl-6! @max-3xl:hidden">
        {primaryNote ? (
          <button
            type="button"
            title={primaryNote.title}
            onClick={(event) => {
              // Jumping to the note must not also open the file or change the selection.
              event.stopPropagation()
              onJumpToNote(primaryNote.id)
            }}
            className="flex max-w-full items-center gap-1.5 text-secondary hover:text-accent-strong"
          >
            {primaryNote.notebookIcon && <IconText text={primaryNote.notebookIcon} />}
            <span className="truncate">{primaryNote.title || t('files.untitled')}</span>
            <ArrowUpRight className="size-3 text-faint" />
          </button>
        ) : (
          '-'
        )}
      </td>
      <td className="whitespace-nowrap text-right tabular-nums @max-xl:hidden">{formatServerDateTime(createdAt)}</td>
      <td className="@max-xl:pl-0!">
        <ClickBoundary>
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
            <IconButton label={t('files.copyLink')} onClick={() => void commands.copy(item)}>
              {isCopied ? <Check className="text-success" /> : <Link />}
            </IconButton>
          )}
          {item.mayChange && (
            <IconButton label={t('common.delete')} danger onClick={() => void commands.remove(id)}>
              <Trash2 />
            </IconButton>
          )}
        </ClickBoundary>
      </td>
    </tr>
  )
})

/** Keeps clicks on the buttons inside from triggering the row. */
function ClickBoundary({ children }: { children: ReactNode }) {
  // The click reaches the button's own handler first and is stopped here on its way up to the row.
  // The padding of the surrounding cell lies outside the span, so clicks there still count as
  // clicks on the row.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the buttons inside handle the keyboard
    // biome-ignore lint/a11y/noStaticElementInteractions: it does nothing itself
    <span onClick={(event) => event.stopPropagation()} className="flex justify-end">
      {children}
    </span>
  )
}
