/*
 * Renders the form for a new moment from the state of the object that `openNewMoment` returns, and
 * passes input back to it: typed text, dropped or pasted files, removals, retries and posting. The
 * component keeps no draft itself, just a reference to the text area. `MomentControls` gets the
 * same object and state, so mood, time and media end up in the same draft as the text.
 */
import clsx from 'clsx'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { getPastedPictures } from '@/lib/pastedFiles'
import { Button } from '@/ui/Button'
import { WarningLine } from '@/ui/Field'
import { continueTyping } from '@/ui/focusField'
import { useFileDrop } from '@/ui/useFileDrop'
import { MomentTextArea } from '../MomentTextArea'
import { openNewMoment } from '../newMoment'
import { MediaTiles, MomentControls } from './MomentControls'
import '@/diary/texts'

interface DiaryComposerProps {
  workspaceId: string
  autoFocus: boolean
}

/**
 * Above this length the counter turns to the danger colour, but nothing is cut off or blocked
 * here: 500 characters still look normal, 501 don't.
 */
const longTextLength = 500

/** Composer for new moments. The draft is stored outside of it, so closing it loses nothing. */
export function DiaryComposer({ workspaceId, autoFocus }: DiaryComposerProps) {
  const { t } = useTranslation()
  // Looked up on every render, so a changed `workspaceId` leads to the draft of that workspace
  // without any state to reset here.
  const moment = openNewMoment(workspaceId)
  const state = useObservableValue(moment)
  const { text, items, isSending, isRestored, isStorageFull } = state
  const field = useRef<HTMLTextAreaElement>(null)
  const { isOver, handlers } = useFileDrop((files) => moment.addFiles(files, 'composer'))
  // This and `hasFailed` just choose the hint on the post button, where uploading wins if both
  // apply. Whether the button can be pressed is up to `moment.canSend`.
  const isUploading = items.some(({ status }) => status === 'uploading')
  const hasFailed = items.some(({ status }) => status === 'error')

  // Shared by the button and the text area's submit. The field is handled first, in the same
  // event, because `post` runs on without being awaited.
  const post = () => {
    continueTyping(field.current)
    void moment.post()
  }
  return (
    <div
      {...handlers}
      className={clsx(
        'rounded-card border bg-input transition-colors focus-within:border-line-strong',
        isOver ? 'border-accent bg-accent-muted' : 'border-line-strong',
      )}
    >
      {isRestored && (
        <div className="flex flex-wrap items-center gap-2 border-line border-b px-3.5 py-1.5 text-sm text-tertiary">
          <span className="min-w-0 flex-1">{t('diary.draftRestored')}</span>
          <Button size="sm" variant="ghost" onClick={() => moment.clear()}>
            {t('diary.draftClear')}
          </Button>
          <Button size="sm" variant="ghost" onClick={moment.dismissNotice}>
            {t('diary.draftDismiss')}
          </Button>
        </div>
      )}
      <div className="px-3.5 pt-3 pb-1">
        <MomentTextArea
          acceptsReports
          fieldRef={field}
          autoFocus={autoFocus}
          value={text}
          placeholder={t('diary.placeholder')}
          onChange={(next) => moment.change({ text: next })}
          onSubmit={post}
          onPaste={(event) => {
            // Without pictures, this returns before `preventDefault`, so that pasted text is still
            // inserted as usual.
            const pictures = getPastedPictures(event.clipboardData)
            if (pictures.length === 0) return
            event.preventDefault()
            moment.addFiles(pictures, 'composer')
          }}
        />
        <MediaTiles items={items} onRemove={(item) => moment.remove(item, true)} onRetry={moment.retryUpload} />
        {isStorageFull && (
          <WarningLine role="alert" className="mb-1">
            {t('diary.draftUnkept')}
          </WarningLine>
        )}
      </div>
      <div className="@container flex flex-wrap items-center gap-0.5 border-line border-t px-2 py-1.5">
        <MomentControls unsentMoment={moment} state={state} formKind="composer" />
        <div className="ml-auto flex items-center gap-0.5">
          {text && (
            <span
              className={clsx(
                'px-2 text-sm tabular-nums',
                text.length > longTextLength ? 'text-danger' : 'text-tertiary',
              )}
            >
              {text.length}
            </span>
          )}
          <Button
            size="sm"
            busy={isSending}
            disabled={!moment.canSend}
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
