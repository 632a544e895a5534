import { CloudOff } from 'lucide-react'
import { type ComponentType, type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './Button'
import { Dialog } from './Dialog'
import { EmptyState } from './EmptyState'
import { Spinner } from './Spinner'

export interface LazyComponent<T> {
  (props: T): ReactNode
  /** Loads the code in advance, so that the first use works offline. */
  load(): Promise<void>
}

interface LazyOptions<T> {
  /** Shown while the code loads, instead of `Header` and a spinner. */
  Waiting?: ComponentType
  /** Shown above the loading and error states, for screens that cover all other navigation on phones. */
  Header?: ComponentType
  /** Optional content: shows nothing while loading and after a failure. */
  isOptional?: boolean
  /** Replaces the error message, for places where it doesn't fit. */
  Failed?: ComponentType<T & { onRetry(): void }>
}

/** A component whose code loads when it is first rendered. After a failure, it shows an error and a retry button. */
export function lazyComponent<T extends object>(
  fetchCode: () => Promise<ComponentType<T>>,
  { Waiting = WaitingScreen, Header, isOptional, Failed }: LazyOptions<T> = {},
): LazyComponent<T> {
  let Loaded: ComponentType<T> | undefined

  async function load(): Promise<void> {
    Loaded ??= await fetchCode()
  }

  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  function LoadedOnFirstUse(props: T) {
    const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Loaded ? 'ready' : 'loading')
    const loadCode = useCallback(async () => {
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
      // `load` may have ended since the first render.
      if (Loaded) setState('ready')
      else void loadCode()
    }, [loadCode])

    if (Loaded) return <Loaded {...props} />
    if (isOptional) return null
    if (state !== 'failed' && (!Header || Waiting !== WaitingScreen)) return <Waiting />
    if (Failed) return <Failed {...props} onRetry={loadCode} />
    return (
      <div className="flex min-h-0 flex-1 flex-col">
        {Header && <Header />}
        {state === 'failed' ? <NotLoaded onRetry={loadCode} /> : <Waiting />}
      </div>
    )
  }

  return Object.assign(LoadedOnFirstUse, { load })
}

interface ClosableProps {
  open?: boolean
  onClose(): void
}

/** `lazyComponent` for dialogs and drawers: shows errors as a dialog. The code loads when the dialog first opens. */
export function lazyDialog<T extends ClosableProps>(fetchCode: () => Promise<ComponentType<T>>): LazyComponent<T> {
  const LazyContent = lazyComponent(fetchCode, { Waiting: () => null, Failed: NotLoadedDialog })

  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  function DialogOnFirstUse(props: T) {
    const [wasOpen, setWasOpen] = useState(props.open !== false)
    if (!wasOpen && props.open !== false) setWasOpen(true)
    return wasOpen && <LazyContent {...props} />
  }

  return Object.assign(DialogOnFirstUse, { load: LazyContent.load })
}

function NotLoadedDialog({ open = true, onClose, onRetry }: ClosableProps & { onRetry(): void }) {
  const { t } = useTranslation()
  const wasOpen = useRef(open)
  useEffect(() => {
    // The connection may work again when the dialog is reopened.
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
