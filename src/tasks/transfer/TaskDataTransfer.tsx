import { useEffect, useState } from 'react'
import { on } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const TaskDataTransferDialog = lazyDialog(async () => (await import('./TaskDataTransferDialog')).TaskDataTransferDialog)

/** Always there, and drawn once somebody asks for it. */
export function TaskDataTransfer() {
  /** Counts the openings: each begins anew. */
  const [opening, setOpening] = useState(0)
  const [isOpen, setOpen] = useState(false)
  useEffect(
    () =>
      on('sorna:open-task-data-transfer', () => {
        setOpening((before) => before + 1)
        setOpen(true)
      }),
    [],
  )
  return isOpen && <TaskDataTransferDialog key={opening} onClose={() => setOpen(false)} />
}
