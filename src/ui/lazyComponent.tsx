import { CloudOff } from 'lucide-react'
import { type ComponentType, type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './Button'
import { Dialog } from './Dialog'
import { EmptyState } from './EmptyState'
import { Spinner } from './Spinner'

export interface LazyComponent<T> {
  (props: T): ReactNode
  /** Fetches the code ahead, so that the first use needs no server. */
  load(): Promise<void>
}

interface StandIns<T> {
  /** Shown until the code is there. */
  Waiting?: ComponentType
  /** Above the news that it is on its way, or isn't to be had, for a screen that covers every other way out on phones. */
  WayOut?: ComponentType
  /** Nothing is missing without it: nothing shows until it is there, also when it can't be fetched. */
  isExtra?: boolean
  /** In place of the news that it isn't there, where they would find no room. */
  Failed?: ComponentType<T & { onRetry(): void }>
}

/**
 * A component whose code arrives when it is first drawn. A load that failed is no fault of what it should show: it says
 * so, and is made anew at the next try.
 */
export function lazyComponent<T extends object>(
  fetchCode: () => Promise<ComponentType<T>>,
  { Waiting = WaitingScreen, WayOut, isExtra, Failed }: StandIns<T> = {},
): LazyComponent<T> {
  let Loaded: ComponentType<T> | undefined

  async function load(): Promise<void> {
    Loaded ??= await fetchCode()
  }

  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  function LoadedOnFirstUse(props: T) {
    const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Loaded ? 'ready' : 'loading')
    const ask = useCallback(async () => {
      setState('loading')
      try {
        await load()
        setState('ready')
      } catch (error) {
        console.error('[App] screen not loaded:', error)
        setState('failed')
      }
    }, [])

    useEffect(() => {
      if (!Loaded) void ask()
    }, [ask])

    if (Loaded) return <Loaded {...props} />
    if (isExtra) return null
    if (state !== 'failed' && !WayOut) return <Waiting />
    if (Failed) return <Failed {...props} onRetry={ask} />
    return (
      <div className="flex min-h-0 flex-1 flex-col">
        {WayOut && <WayOut />}
        {state === 'failed' ? <NotLoaded onRetry={ask} /> : <Waiting />}
      </div>
    )
  }

  return Object.assign(LoadedOnFirstUse, { load })
}

interface ClosedByItself {
  open?: boolean
  onClose(): void
}

/**
 * For dialogs and drawers, which stand between the columns of the page: what there is to say opens as a dialog, too. One that
 * has never been open needs no code.
 */
export function lazyDialog<T extends ClosedByItself>(fetchCode: () => Promise<ComponentType<T>>): LazyComponent<T> {
  const Opened = lazyComponent(fetchCode, { Waiting: () => null, Failed: NotLoadedDialog })

  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  function DialogOnFirstUse(props: T) {
    const [wasOpen, setWasOpen] = useState(props.open !== false)
    if (!wasOpen && props.open !== false) setWasOpen(true)
    return wasOpen && <Opened {...props} />
  }

  return Object.assign(DialogOnFirstUse, { load: Opened.load })
}

function NotLoadedDialog({ open = true, onClose, onRetry }: ClosedByItself & { onRetry(): void }) {
  const { t } = useTranslation()
  const wasOpen = useRef(open)
  useEffect(() => {
    // Whoever opens it again may have their line back.
    if (open && !wasOpen.current) onRetry()
    wasOpen.current = open
  }, [open, onRetry])
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      size="sm"
      icon={<CloudOff />}
      title={t('app.screenNotLoaded.title')}
      description={t('app.screenNotLoaded.text')}
      footer={<Button onClick={onRetry}>{t('app.screenNotLoaded.retry')}</Button>}
    />
  )
}

function WaitingScreen() {
  const { t } = useTranslation()
  return (
    <div className="grid flex-1 place-items-center p-6 text-tertiary">
      <Spinner label={t('common.loading')} className="size-5" />
    </div>
  )
}

function NotLoaded({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation()
  return (
    <div className="grid flex-1 place-items-center text-tertiary">
      <EmptyState
        failed
        icon={<CloudOff />}
        title={t('app.screenNotLoaded.title')}
        description={t('app.screenNotLoaded.text')}
        action={<Button onClick={onRetry}>{t('app.screenNotLoaded.retry')}</Button>}
      />
    </div>
  )
}
