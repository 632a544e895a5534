/*
 * Shows a dialog with a three-column grid of buttons, one for each entry of videoActions that
 * applies to the given video; an entry without isOffered always applies. A tap starts the action
 * with the video and then calls onClose. The dialog has no open state of its own, so it stays
 * until the parent stops rendering it.
 */
import clsx from 'clsx'
import { useTranslation } from 'react-i18next'
import { Dialog } from '@/ui/Dialog'
import { type ShownVideo, videoActions } from './videoActions'
import '@/editor/texts'

export function VideoActionsSheet({ video, name, onClose }: { video: ShownVideo; name: string; onClose(): void }) {
  const { t } = useTranslation()
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="sm"
      title={t('video.actions')}
      description={<span className="block truncate">{name}</span>}
      data-sorna-media-sheet="video-actions"
    >
      <div className="grid grid-cols-3 gap-2">
        {videoActions
          .filter(({ isOffered }) => isOffered?.(video) ?? true)
          .map(({ name: action, icon: Icon, danger, run }) => (
            <button
              key={action}
              type="button"
              onClick={() => {
                // The action runs first: browsers allow full screen and sound only directly in the event handler.
                void run(video)
                // Not awaited: the sheet closes while an asynchronous action may still be running.
                onClose()
              }}
              className={clsx(
                'flex min-h-16 flex-col items-center justify-center gap-1.5 rounded-card border text-sm hover:bg-hover active:bg-hover',
                danger && 'text-danger',
              )}
            >
              <Icon className="size-[18px]" />
              {t(`video.${action}`)}
            </button>
          ))}
      </div>
    </Dialog>
  )
}
