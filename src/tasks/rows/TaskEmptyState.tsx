/*
 * Fills the general empty state with an icon and texts for one kind of empty task list. Callers
 * can replace each text, and otherwise the translations for the type are used.
 */
import clsx from 'clsx'
import { BellOff, CalendarOff, FolderOpen, GitBranch, LayoutTemplate, ListTodo, SearchX } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import '../texts'

/**
 * The keys define the allowed types and are part of the text keys, so a new entry also needs a
 * title, a description and an action text.
 */
const icons = {
  'no-tasks': <ListTodo />,
  'no-search': <SearchX />,
  'no-scheduled': <CalendarOff />,
  'no-templates': <LayoutTemplate />,
  'no-reminders': <BellOff />,
  'no-dependencies': <GitBranch />,
  'no-projects': <FolderOpen />,
} satisfies Record<string, ReactNode>

interface TaskEmptyStateProps {
  type: keyof typeof icons
  title?: string
  description?: string
  actionLabel?: string
  onAction?(): void
  compact?: boolean
}

export function TaskEmptyState({ type, title, description, actionLabel, onAction, compact }: TaskEmptyStateProps) {
  const { t } = useTranslation()
  // The button needs a label as well as onAction, so without a handler this text isn't shown.
  const label = actionLabel ?? t(`tasks.empty.${type}.action`)
  return (
    <EmptyState
      icon={icons[type]}
      title={title ?? t(`tasks.empty.${type}.title`)}
      description={description ?? t(`tasks.empty.${type}.description`)}
      action={
        label && onAction ? (
          <Button size="sm" variant="outline" onClick={onAction}>
            {label}
          </Button>
        ) : undefined
      }
      className={clsx(compact && 'py-6')}
    />
  )
}
