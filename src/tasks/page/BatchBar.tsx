/*
 * Renders the controls for acting on several tasks at once: the number chosen, a toggle for all
 * rows, and buttons to complete, delete or cancel. It keeps no state of its own. The selection
 * comes in as a set of ids, and a press hands a new set, an array of ids or null to the parent,
 * which then renders the bar again.
 */
import { CircleCheck, Trash2 } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import type { VisibleTask } from '../model/tree'
import '../texts'

interface BatchBarProps {
  chosenIds: ReadonlySet<string>
  /** The listed tasks, to which "select all" is limited. */
  rows: readonly VisibleTask[]
  /**
   * null leaves selection mode, whereas an empty set stays in it with nothing chosen.
   */
  onChoose(ids: ReadonlySet<string> | null): void
  onComplete(ids: readonly string[]): void
  onDelete(ids: readonly string[]): void
}

export function BatchBar({ chosenIds, rows, onChoose, onComplete, onDelete }: BatchBarProps) {
  const { t } = useTranslation()
  const isEmpty = chosenIds.size === 0
  // Only the sizes are compared, so each chosen id has to belong to a listed row. With 3 rows and
  // 3 ids the toggle deselects; `!isEmpty` keeps an empty list (0 of 0) on "select all".
  const areAllChosen = chosenIds.size === rows.length && !isEmpty
  return (
    <>
      <span className="whitespace-nowrap px-2 text-tertiary">
        {t('tasks.selectedCount', { count: chosenIds.size })}
      </span>
      <Button
        size="sm"
        variant="ghost"
        onClick={() => onChoose(new Set(areAllChosen ? [] : rows.map(({ node }) => node.id)))}
      >
        {t(areAllChosen ? 'tasks.deselectAll' : 'tasks.selectAll')}
      </Button>
      <Button
        size="sm"
        variant="ghost"
        icon={<CircleCheck />}
        disabled={isEmpty}
        title={t('tasks.batchComplete')}
        onClick={() => onComplete([...chosenIds])}
      >
        <span className="@max-2xl:sr-only">{t('tasks.batchComplete')}</span>
      </Button>
      <Button
        size="sm"
        variant="ghost"
        icon={<Trash2 />}
        disabled={isEmpty}
        title={t('tasks.batchDelete')}
        onClick={() => onDelete([...chosenIds])}
      >
        <span className="@max-2xl:sr-only">{t('tasks.batchDelete')}</span>
      </Button>
      <Button size="sm" variant="outline" onClick={() => onChoose(null)}>
        {t('tasks.batchCancel')}
      </Button>
    </>
  )
}
