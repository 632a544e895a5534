/*
 * Shows a row whose button only announces an event; TaskDataTransfer listens for it and opens the
 * dialog, so that component has to be mounted for a click to have an effect. Without write access
 * the button still works, because exporting stays possible, and just the texts differ.
 */
import { ListTodo } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { announce } from '@/lib/events'
import { Button } from '@/ui/Button'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import './texts'

export function TaskDataCard() {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  return (
    <section className="flex min-h-[42px] flex-wrap items-center gap-x-2.5 gap-y-1.5 border-line border-b py-1.5">
      <ListTodo className="size-[15px] shrink-0 text-tertiary" />
      <h4 className="font-medium">{t('taskTransfer.card')}</h4>
      <p className="min-w-0 flex-1 basis-56 text-sm text-tertiary">
        {t(mayWrite ? 'taskTransfer.cardText' : 'taskTransfer.readerCardText')}
      </p>
      <Button size="sm" variant="outline" onClick={() => announce('sorna:open-task-data-transfer')}>
        {t(mayWrite ? 'taskTransfer.cardButton' : 'taskTransfer.readerCardButton')}
      </Button>
    </section>
  )
}
