/*
 * Two notices for a tree that failed to load, one for the whole tree and one for shared folders
 * alone. Both retry through treeStore.reload() and keep no state of their own, so they disappear
 * when the parent or the store no longer reports an error. While a load is running their buttons
 * reflect it, which keeps the user informed that the retry has started.
 */
import { CloudAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { type TreeState, treeStore } from './treeStore'

/** Shown above the last known tree. */
export function LoadError({ error, loading }: { error: string; loading: boolean }) {
  const { t } = useTranslation()
  return (
    <div role="alert" className="mb-2 rounded-card border bg-bg p-3 text-sm text-tertiary">
      <p className="mb-1 flex items-center gap-1.5 font-medium text-base text-primary">
        <CloudAlert className="size-4 text-warning" />
        {t('tree.load.errorTitle')}
      </p>
      <p>{t('tree.load.errorText')}</p>
      <Button size="sm" variant="outline" busy={loading} onClick={() => void treeStore.reload()} className="my-2">
        {t('tree.load.again')}
      </Button>
      <details>
        <summary>{t('tree.load.details')}</summary>
        <p className="mt-1 select-text break-words">{error}</p>
      </details>
    </div>
  )
}

/** Shown below the user's own tree if shared folders failed to load. */
export function SharedLoadError({ tree }: { tree: TreeState }) {
  // Without a sharedError this renders nothing, so callers can include it unconditionally. The
  // error text itself is shown as a tooltip, the translated notice in the row.
  const { t } = useTranslation()
  return (
    tree.sharedError && (
      <div title={tree.sharedError} className="flex items-center gap-2 px-2 py-1 text-sm text-tertiary">
        <span className="min-w-0 flex-1">{t('tree.load.sharedNotice')}</span>
        <Button size="sm" variant="ghost" disabled={tree.isLoading} onClick={() => void treeStore.reload()}>
          {t('tree.load.retry')}
        </Button>
      </div>
    )
  )
}
