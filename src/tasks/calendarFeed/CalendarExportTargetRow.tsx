import clsx from 'clsx'
import { Check, Copy, Link, Pencil, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CalendarExportTarget } from '@/api/routes/habits'
import { formatDayAndTime } from '@/lib/formatDate'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import '../texts'

interface CalendarExportTargetRowProps {
  target: CalendarExportTarget
  loading: boolean
  onEdit(): void
  onDelete(): void
  onTest(): void
  onExportNow(): void
  onCopyUrl(url: string): void
}

export function CalendarExportTargetRow({
  target,
  loading,
  onEdit,
  onDelete,
  onTest,
  onExportNow,
  onCopyUrl,
}: CalendarExportTargetRowProps) {
  const { t } = useTranslation()
  const [isErrorShown, setErrorShown] = useState(false)
  const { endpoint, bucket, pathPrefix, userId, feedId, lastStatus, lastExportAt, lastError, publicUrl } = target
  const isSuccess = lastStatus === 'success'
  return (
    <div className="space-y-1.5 py-3">
      <div className="flex items-center gap-2">
        <span
          aria-hidden
          className={clsx('size-2 shrink-0 rounded-full', target.enabled ? 'bg-success' : 'bg-faint')}
        />
        <span className="min-w-0 truncate font-medium">{target.name || t('calendarCopies.unnamed')}</span>
        <Badge>S3</Badge>
        <span className="flex-1" />
        <IconButton label={t('calendarCopies.edit')} disabled={loading} onClick={onEdit}>
          <Pencil />
        </IconButton>
        <IconButton label={t('common.delete')} disabled={loading} onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
      <p className="break-all text-sm text-tertiary">
        {`Endpoint: ${endpoint}`}
        <br />
        {`Bucket: ${bucket}`}
        {pathPrefix && (
          <>
            <br />
            {`Path: ${pathPrefix}/${userId}/${feedId}.ics`}
          </>
        )}
      </p>
      {lastStatus && (
        <p className={clsx('flex flex-wrap items-center gap-1.5 text-sm', isSuccess ? 'text-success' : 'text-danger')}>
          {isSuccess ? <Check className="size-3.5" /> : <X className="size-3.5" />}
          {t(isSuccess ? 'calendarCopies.exported' : 'calendarCopies.exportFailed')}
          {lastExportAt && <span className="text-tertiary">{formatDayAndTime(lastExportAt)}</span>}
          {lastError && (
            <button type="button" onClick={() => setErrorShown(!isErrorShown)} className="underline">
              {t(isErrorShown ? 'calendarCopies.hide' : 'calendarCopies.details')}
            </button>
          )}
        </p>
      )}
      {isErrorShown && lastError && <p className="break-all text-sm text-tertiary">{lastError}</p>}
      {publicUrl && (
        <p className="flex items-center gap-1.5 text-sm">
          <Link className="size-3.5 shrink-0 text-tertiary" />
          {/^https?:\/\//i.test(publicUrl) ? (
            <a href={publicUrl} target="_blank" rel="noopener noreferrer" className="truncate text-accent-strong">
              {publicUrl}
            </a>
          ) : (
            <span className="truncate">{publicUrl}</span>
          )}
          <IconButton label={t('calendarCopies.copyLink')} onClick={() => onCopyUrl(publicUrl)}>
            <Copy />
          </IconButton>
        </p>
      )}
      <div className="flex gap-2">
        <Button size="sm" variant="outline" busy={loading} onClick={onTest}>
          {t('calendarCopies.test')}
        </Button>
        <Button size="sm" variant="outline" busy={loading} onClick={onExportNow}>
          {t('calendarCopies.exportNow')}
        </Button>
      </div>
    </div>
  )
}
