/*
 * Renders the header of the task list on wider screens; it is hidden on phone widths. It holds no
 * state: the sort order, view kind and selection live in view, and fullscreen belongs to the
 * parent. While a batch bar is passed, it takes the place of all the buttons.
 */
import clsx from 'clsx'
import { Clock, Inbox, ListChecks, Maximize2, Minimize2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { PageHeader } from '@/shell/PageHeader'
import { openTaskCapture } from '@/shell/taskCapture'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { viewKinds } from './navigation'
import type { TaskView } from './useTaskView'
import '../texts'

interface TaskListHeadProps {
  view: TaskView
  title: string
  detail: string | false
  isFullscreen: boolean
  /**
   * Receives the wanted state, not a toggle signal.
   */
  onFullscreen(isFullscreen: boolean): void
  /** Replaces the header during multi-selection. */
  batchBar: ReactNode
}

export function TaskListHead({ view, title, detail, isFullscreen, onFullscreen, batchBar }: TaskListHeadProps) {
  const { t } = useTranslation()
  // An empty set turns multi-selection on with nothing chosen yet. Null means off, so the two must
  // not be mixed up.
  const { isSortedByDue, setSortedByDue, setChosenIds } = view
  // Readers without write access keep the view choice, sorting and fullscreen, but get neither
  // quick capture nor multi-selection.
  const mayWrite = useMayWriteInSpace()
  // With a batch bar the header starts to wrap at a larger container width than with the usual
  // buttons.
  return (
    <PageHeader
      title={title}
      detail={detail}
      className={clsx(
        'max-md:hidden',
        batchBar ? '@max-lg/list:flex-wrap @max-lg/list:py-1.5' : '@max-sm/list:flex-wrap @max-sm/list:py-1.5',
      )}
    >
      {batchBar || (
        <>
          {mayWrite && (
            <Button
              size="sm"
              variant="ghost"
              icon={<Inbox />}
              title={t('tasks.quickCaptureToInbox')}
              onClick={() => openTaskCapture({ sourceType: 'manual' })}
              className="@max-md:hidden"
            >
              <span className="@max-2xl:sr-only">{t('tasks.quickCaptureToInbox')}</span>
            </Button>
          )}
          <ViewKinds {...view} />
          <IconButton
            label={t('tasks.sortByDueTime')}
            pressed={isSortedByDue}
            onClick={() => setSortedByDue(!isSortedByDue)}
          >
            <Clock />
          </IconButton>
          {mayWrite && (
            <IconButton label={t('tasks.selectMode')} onClick={() => setChosenIds(new Set())}>
              <ListChecks />
            </IconButton>
          )}
          <IconButton
            label={t(isFullscreen ? 'tasks.exitFullscreen' : 'tasks.enterFullscreen')}
            onClick={() => onFullscreen(!isFullscreen)}
          >
            {isFullscreen ? <Minimize2 /> : <Maximize2 />}
          </IconButton>
        </>
      )}
    </PageHeader>
  )
}

/**
 * Offers the view kinds as icons, with visible text for the selected one only, and in a narrow
 * container for none. The labels are hidden with sr-only rather than left out, so screen readers
 * still get a name for each option.
 */
function ViewKinds({ viewKind, setViewKind }: Pick<TaskView, 'viewKind' | 'setViewKind'>) {
  const { t } = useTranslation()
  return (
    <SegmentedChoice
      look="raised"
      label={t('tasks.view')}
      value={viewKind}
      options={viewKinds.map(({ value, labelKey, icon: Icon }) => ({
        value,
        label: <span className={viewKind === value ? '@max-lg:sr-only' : 'sr-only'}>{t(labelKey)}</span>,
        icon: <Icon aria-hidden />,
        title: t(labelKey),
      }))}
      onChange={setViewKind}
      className="mx-1"
    />
  )
}
