/*
 * Renders the sharing dialog of one notebook and decides which of three views fills its body. Both
 * hooks are called here instead of inside the views, so the state they hold outlives a switch
 * between views. `sharing` carries the loaded data and the actions, and `settings` builds on it
 * for the scope view. The body shows a waiting line first, then either an error with a retry
 * button or the chosen view.
 */
import { ArrowLeft, CloudOff, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import { WaitingLine } from '@/ui/Spinner'
import { Overview } from './Overview'
import { RulesView } from './RulesView'
import type { SharedFolder } from './records'
import { ScopeView } from './ScopeView'
import { useNotebookSharing } from './useNotebookSharing'
import { useScopeSettings } from './useScopeSettings'
import './texts'

/** Shares a notebook with its subfolders. Only closes by its button, so that a click outside never discards a form. */
export function NotebookShareDialog({ notebook, onClose }: { notebook: SharedFolder; onClose(): void }) {
  const { t } = useTranslation()
  // The value also picks the title text, so each view name needs a matching `notebookSharing` key.
  const [view, setView] = useState<'overview' | 'scope' | 'permissions'>('overview')
  const sharing = useNotebookSharing(notebook)
  const settings = useScopeSettings(notebook.id, sharing)
  // `load` rejects on failure, so the error has to be caught here. It leaves `isLoading` alone, so
  // the error state stays visible until a retry succeeds.
  const loadAgain = () =>
    sharing.load().catch((error) => toast.error(messageOf(error, t('notebookSharing.loadFailed'))))
  const goBack = () => {
    // The overview appears at once with the data at hand, and the reload updates it in the
    // background.
    setView('overview')
    sharing.refresh()
  }
  // `me` stays null until a first load succeeds. A later refresh that fails therefore keeps the
  // current view instead of replacing it with the error state.
  return (
    <Dialog
      open
      size="lg"
      title={t(`notebookSharing.${view}`)}
      isTitleHidden
      dismissible={false}
      onOpenChange={() => {}}
    >
      <header className="flex shrink-0 items-start gap-2 border-line border-b pt-4 pr-3 pb-3.5 pl-6 max-md:pl-[18px]">
        {view !== 'overview' && (
          <IconButton label={t('common.back')} size="md" onClick={goBack} className="-ml-2">
            <ArrowLeft />
          </IconButton>
        )}
        <div className="min-w-0 flex-1">
          <p aria-hidden className="font-semibold text-lg tracking-tight">
            {t(`notebookSharing.${view}`)}
          </p>
          <p className="truncate text-tertiary">
            <IconText text={`${notebook.icon || '📁'} ${notebook.name}`} />
            {t('notebookSharing.includesBelow')}
          </p>
        </div>
        <IconButton label={t('common.close')} title="" size="md" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain md:min-h-[420px]">
        {sharing.isLoading ? (
          <WaitingLine className="py-20">{t('notebookSharing.loading')}</WaitingLine>
        ) : !sharing.me ? (
          <EmptyState
            failed
            icon={<CloudOff />}
            title={t('notebookSharing.loadFailed')}
            action={<Button onClick={loadAgain}>{t('tree.load.retry')}</Button>}
            className="py-20!"
          />
        ) : view === 'scope' ? (
          <ScopeView sharing={sharing} settings={settings} />
        ) : view === 'permissions' ? (
          <RulesView sharing={sharing} />
        ) : (
          <Overview sharing={sharing} onOpen={setView} onTransferred={onClose} />
        )}
      </div>
    </Dialog>
  )
}
