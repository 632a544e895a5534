import { CloudOff } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import type { MarkdownPreviewProps } from '../preview/MarkdownPreview'

let Preview: typeof import('../preview/MarkdownPreview').MarkdownPreview | undefined

/** The preview's code arrives when one is first shown. Without the server, the source can still be edited. */
export function PreviewOnFirstUse(props: MarkdownPreviewProps) {
  const { t } = useTranslation()
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Preview ? 'ready' : 'loading')
  const load = useCallback(async () => {
    setState('loading')
    try {
      Preview = (await import('../preview/MarkdownPreview')).MarkdownPreview
      setState('ready')
    } catch (error) {
      console.error('[markdown] preview not loaded:', error)
      setState('failed')
    }
  }, [])
  useEffect(() => {
    if (!Preview) void load()
  }, [load])

  if (Preview && state === 'ready') return <Preview {...props} />
  if (state !== 'failed') return <Spinner label={t('common.loading')} className="m-6 size-5" />
  return (
    <EmptyState
      failed
      icon={<CloudOff />}
      title={t('fixed.app.screenNotLoaded.title')}
      description={t('fixed.app.screenNotLoaded.text')}
      action={<Button onClick={load}>{t('fixed.app.screenNotLoaded.retry')}</Button>}
    />
  )
}
