/*
 * Loads a page's component through the given loader, with a spinner meanwhile and a retry button
 * after a failure. Results are kept in a map outside React, so a page that is shown again appears
 * at once.
 */
import { CloudOff } from 'lucide-react'
import { type ComponentType, useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'

export type PageLoader = () => Promise<ComponentType>

/**
 * The key is the loader's identity, so callers must pass the same function on every render. A new
 * one would start another load.
 */
const loaded = new Map<PageLoader, ComponentType>()

/** A page whose code arrives when it is first shown. A load that failed is made anew at the next try. */
export function PageOnFirstUse({ load }: { load: PageLoader }) {
  const { t } = useTranslation()
  const [failedLoad, setFailedLoad] = useState<PageLoader>()
  const [, redraw] = useState(0)

  const ask = useCallback(async () => {
    setFailedLoad(undefined)
    try {
      loaded.set(load, await load())
      // React doesn't notice changes to the map, so the count triggers the render.
      redraw((count) => count + 1)
    } catch (error) {
      console.error('[App] page not loaded:', error)
      // Wrapped, because React would call a bare function as a state updater.
      setFailedLoad(() => load)
    }
  }, [load])

  useEffect(() => {
    if (!loaded.has(load)) void ask()
  }, [load, ask])

  const Page = loaded.get(load)
  if (Page) return <Page />
  return (
    <div className="grid flex-1 place-items-center text-tertiary">
      {failedLoad === load ? (
        <EmptyState
          failed
          icon={<CloudOff />}
          title={t('fixed.app.screenNotLoaded.title')}
          description={t('fixed.app.screenNotLoaded.text')}
          action={<Button onClick={ask}>{t('fixed.app.screenNotLoaded.retry')}</Button>}
        />
      ) : (
        <Spinner label={t('common.loading')} className="size-5" />
      )}
    </div>
  )
}
