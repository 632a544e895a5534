import clsx from 'clsx'
import { type DragEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { Button } from '@/ui/Button'
import { WarningLine } from '@/ui/Field'
import { MomentTextArea } from '../MomentTextArea'
import { openNewMoment } from '../newMoment'
import { MediaTiles, MomentControls } from './MomentControls'
import '@/diary/texts'

interface DiaryComposerProps {
  workspaceId: string
  autoFocus: boolean
}

const maxShortText = 500

/** Composer for new moments. The draft is stored outside of it, so closing it loses nothing. */
export function DiaryComposer({ workspaceId, autoFocus }: DiaryComposerProps) {
  const { t } = useTranslation()
  const unsent = openNewMoment(workspaceId)
  const state = useObservableValue(unsent)
  const { text, items, isSending, isRestored, isUnkept } = state
  const depth = useRef(0)
  const [isOver, setOver] = useState(false)
  const isUploading = items.some(({ status }) => status === 'uploading')
  const hasFailed = items.some(({ status }) => status === 'error')

  const post = () => void unsent.post()
  const drag = (change: number) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return
    depth.current = Math.max(0, depth.current + change)
    setOver(depth.current > 0)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a place to drop pictures; the buttons do the same
    <div
      onDragEnter={drag(1)}
      onDragLeave={drag(-1)}
      onDragOver={(event) => event.dataTransfer.types.includes('Files') && event.preventDefault()}
      onDrop={(event) => {
        if (!event.dataTransfer.types.includes('Files')) return
        event.preventDefault()
        depth.current = 0
        setOver(false)
        unsent.add(
          [...event.dataTransfer.files].filter(({ type }) => /^(image|video)\//.test(type)),
          'composer',
        )
      }}
      className={clsx(
        'rounded-card border bg-input transition-colors focus-within:border-line-strong',
        isOver ? 'border-accent bg-accent-muted' : 'border-line-strong',
      )}
    >
      {isRestored && (
        <div className="flex flex-wrap items-center gap-2 border-line border-b px-3.5 py-1.5 text-sm text-tertiary">
          <span className="min-w-0 flex-1">{t('diary.draftRestored')}</span>
          <Button size="sm" variant="ghost" onClick={() => unsent.clear()}>
            {t('diary.draftClear')}
          </Button>
          <Button size="sm" variant="ghost" onClick={unsent.dismissNotice}>
            {t('diary.draftDismiss')}
          </Button>
        </div>
      )}
      <div className="px-3.5 pt-3 pb-1">
        <MomentTextArea
          takesReports
          autoFocus={autoFocus}
          value={text}
          placeholder={t('diary.placeholder')}
          onChange={(next) => unsent.change({ text: next })}
          onSubmit={post}
          onPaste={(event) => {
            const pictures = [...event.clipboardData.files].filter(({ type }) => type.startsWith('image/'))
            if (pictures.length === 0) return
            event.preventDefault()
            unsent.add(pictures, 'composer')
          }}
        />
        <MediaTiles items={items} onRemove={(item) => unsent.remove(item, true)} onTryAgain={unsent.tryAgain} />
        {isUnkept && (
          <WarningLine role="alert" className="mb-1">
            {t('diary.draftUnkept')}
          </WarningLine>
        )}
      </div>
      <div className="@container flex flex-wrap items-center gap-0.5 border-line border-t px-2 py-1.5">
        <MomentControls unsent={unsent} state={state} place="composer" />
        <div className="ml-auto flex items-center gap-0.5">
          {text && (
            <span
              className={clsx(
                'px-2 text-sm tabular-nums',
                text.length > maxShortText ? 'text-danger' : 'text-tertiary',
              )}
            >
              {text.length}
            </span>
          )}
          <Button
            size="sm"
            busy={isSending}
            disabled={!unsent.isReady}
            title={isUploading ? t('diary.waitingUpload') : hasFailed ? t('diary.errorImagesHint') : undefined}
            onClick={post}
          >
            {t('diary.post')}
          </Button>
        </div>
      </div>
    </div>
  )
}
