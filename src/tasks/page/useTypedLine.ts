import { useEffect, useState } from 'react'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { openShelf } from '@/offline'

const shelf = openShelf<string>('task-line')

/** A new task that is still being typed: it is there again after a look at another page, and after a crash. */
export function useTypedLine() {
  const [space] = useState(() => getCurrentWorkspace() || personalWorkspace)
  const [typed, setTyped] = useState(() => {
    shelf.listLeft(space).findLast((left) => shelf.takeOver(left))
    return shelf.read(space) ?? ''
  })

  useEffect(() => {
    if (typed) shelf.keep(space, typed)
    else shelf.drop(space)
  }, [typed, space])

  return [typed, setTyped] as const
}
