import clsx from 'clsx'
import { useTranslation } from 'react-i18next'
import { Skeleton } from '@/ui/Skeleton'
import { WaitingLine } from '@/ui/Spinner'

const paragraphs = [
  ['w-full', 'w-[92%]', 'w-[78%]', 'w-[96%]', 'w-[68%]', 'w-[84%]'],
  ['w-[88%]', 'w-[73%]', 'w-[58%]'],
]

/** Placeholder for a title and two paragraphs while a note is loading. */
export function NoteSkeleton() {
  return (
    <div aria-hidden className="mx-auto w-full max-w-[768px] px-9 pt-8 max-md:px-[18px] max-md:pt-5">
      <Skeleton className="h-8 w-3/5" />
      <Skeleton className="mt-3 h-3 w-32" />
      {paragraphs.map((widths) => (
        <div key={widths.length} className="mt-9 space-y-3.5">
          {widths.map((width) => (
            <Skeleton key={width} className={clsx('h-3.5', width)} />
          ))}
        </div>
      ))}
    </div>
  )
}

/** Takes the place of an editor whose code is loading. */
export function EditorLoading() {
  const { t } = useTranslation()
  return (
    <>
      <WaitingLine className="pt-8">{t('editor.noteLoading')}</WaitingLine>
      <NoteSkeleton />
    </>
  )
}
