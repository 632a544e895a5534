/*
 * Provides a shared header and list for admin pages. `AdminList` checks its states in a fixed
 * order: loading, missing items, empty list, rows. A caller therefore reports a failed load by
 * passing undefined items once `loading` is false.
 */
import { Search, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'

interface AdminHeaderProps {
  icon: ReactNode
  title: string
  description: string
  /**
   * Undefined or empty text leaves the description alone, without the separating dot.
   */
  totalText: string | undefined
  children: ReactNode
}

export function AdminHeader({ icon, title, description, totalText, children }: AdminHeaderProps) {
  return (
    <header className="flex items-center gap-4">
      <div className="min-w-0 flex-1">
        <h3 className="flex items-center gap-2 font-semibold text-md [&>svg]:size-[15px] [&>svg]:text-tertiary">
          {icon}
          {title}
        </h3>
        <p className="mt-0.5 text-sm text-tertiary">{totalText ? `${description} · ${totalText}` : description}</p>
      </div>
      {children}
    </header>
  )
}

interface AdminListProps<T> {
  items: readonly T[] | undefined
  loading: boolean
  onRetry(): void
  errorTitle: string
  emptyTitle: string
  /**
   * Called through `items.map`, so it must return a list item with its own `key`; the list adds
   * neither.
   */
  children(item: T): ReactNode
}

export function AdminList<T>({ items, loading, onRetry, errorTitle, emptyTitle, children }: AdminListProps<T>) {
  const { t } = useTranslation()
  // Loading comes before the other checks, so a reload hides rows that are already there, and a
  // first load does not look like a failure.
  if (loading) {
    return (
      <div className="grid h-32 place-items-center">
        <Spinner className="size-5 text-tertiary" />
      </div>
    )
  }
  if (!items) {
    const retry = (
      <Button variant="outline" onClick={onRetry}>
        {t('noteList.retryLoad')}
      </Button>
    )
    return <EmptyState failed icon={<TriangleAlert />} title={errorTitle} action={retry} />
  }
  if (items.length === 0) return <EmptyState icon={<Search />} title={emptyTitle} />
  return <ul className="max-h-[52vh] divide-y divide-line overflow-y-auto overscroll-contain">{items.map(children)}</ul>
}
