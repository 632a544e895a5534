/*
 * Shows a story in the interface language, loading it when the dialog opens. `useStory` keeps one
 * text per language while the modal is mounted, so reopening it needs no new request.
 */
import { BookOpen } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { resolvedLanguage } from '@/i18n'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { PageText } from './PageText'
import { fetchPageFile, getAuthorStoryUrl } from './pageFiles'
import '../texts'

export function AuthorStoryModal({ open, onClose }: { open: boolean; onClose(): void }) {
  const { t } = useTranslation()
  const { text, hasFailed } = useStory(open, resolvedLanguage())
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('about.authorStory')}
      description={t('about.authorStoryDesc')}
      icon={<BookOpen />}
      size="lg"
      footer={<Button onClick={onClose}>{t('whatsNew.gotIt')}</Button>}
      className="md:max-h-[85vh]!"
    >
      {hasFailed && <EmptyState failed title={t('about.authorStoryLoadFailed')} />}
      {!hasFailed && text === undefined && (
        <div className="grid place-items-center py-16">
          <Spinner label={t('common.loading')} className="size-5 text-tertiary" />
        </div>
      )}
      {text !== undefined && <PageText>{text}</PageText>}
    </Dialog>
  )
}

function useStory(open: boolean, language: string) {
  const [texts, setTexts] = useState<Readonly<Record<string, string>>>({})
  const [failedLanguage, setFailedLanguage] = useState<string | null>(null)
  const text = texts[language]
  useEffect(() => {
    // A loaded text ends the effect here. After a failure `text` is still undefined, so closing
    // and reopening the dialog tries again.
    if (!open || text !== undefined) return
    let isCurrent = true
    setFailedLanguage(null)
    fetchPageFile(getAuthorStoryUrl(language))
      .then((response) => response.text())
      .then((loaded) => isCurrent && setTexts((before) => ({ ...before, [language]: loaded })))
      .catch((error) => {
        console.error('[AuthorStoryModal] load failed:', error)
        if (isCurrent) setFailedLanguage(language)
      })
    // Closing the dialog or changing the language drops a pending answer, so a late failure can't
    // mark the wrong request.
    return () => {
      isCurrent = false
    }
  }, [open, language, text])

  // A failure counts for its own language: if 'en' failed and the language becomes 'zh-CN', this
  // is false and the spinner shows.
  return { text, hasFailed: failedLanguage === language }
}
