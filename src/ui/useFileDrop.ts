import { type DragEvent, useRef, useState } from 'react'
import { getDroppedFolders } from '@/lib/droppedFolders'

/**
 * Accepts files dropped on the element that gets the `handlers`. Dragged text keeps its default. `folders`: those of the
 * files that are folders, which can't be read.
 */
export function useFileDrop(onFiles: (files: readonly File[], folders: readonly File[]) => unknown, disabled = false) {
  /** Number of nested elements under the pointer: each one sends its own dragenter and dragleave. */
  const depth = useRef(0)
  const [isOver, setOver] = useState(false)
  const createHandler = (changeDepth: (depth: number) => number) => (event: DragEvent) => {
    if (disabled || !event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    depth.current = changeDepth(depth.current)
    setOver(depth.current > 0)
    // An array, because the browser empties `dataTransfer.files` when the event ends.
    if (event.type === 'drop') onFiles([...event.dataTransfer.files], getDroppedFolders(event.dataTransfer))
  }
  const handlers = {
    onDragEnter: createHandler((last) => last + 1),
    onDragOver: createHandler((last) => Math.max(1, last)),
    onDragLeave: createHandler((last) => Math.max(0, last - 1)),
    onDrop: createHandler(() => 0),
  }
  return { isOver, handlers }
}
