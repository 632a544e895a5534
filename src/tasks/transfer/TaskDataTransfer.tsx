import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const TaskDataTransferDialog = lazyDialog(async () => (await import('./TaskDataTransferDialog')).TaskDataTransferDialog)

export function TaskDataTransfer() {
  /** Used as a key, so that the dialog is reset each time it opens. */
  const [openCount, setOpenCount] = useState(0)
  const [isOpen, setOpen] = useState(false)
  useEffect(
    () =>
      on('sorna:open-task-data-transfer', () => {
        setOpenCount((before) => before + 1)
        setOpen(true)
      }),
    [],
  )
  return isOpen && <TaskDataTransferDialog key={openCount} onClose={() => setOpen(false)} />
}
