import { useInlineTexts } from '@/i18n/inlineTexts'
import { announce } from '@/lib/events'
import { Button } from '@/ui/Button'
import { texts } from './texts'

export function TaskDataCard() {
  const { text } = useInlineTexts(texts)
  return (
    <section className="flex flex-wrap items-center justify-between gap-4">
      <div className="min-w-0 flex-1 basis-60">
        <h3 className="font-medium">{text('card')}</h3>
        <p className="text-tertiary">{text('cardText')}</p>
      </div>
      <Button variant="outline" onClick={() => announce('sorna:open-task-data-transfer')}>
        {text('cardButton')}
      </Button>
    </section>
  )
}
