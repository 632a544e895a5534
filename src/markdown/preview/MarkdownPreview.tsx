import type { Ref } from 'react'

export interface MarkdownPreviewProps {
  markdown: string | null | undefined
  className?: string
  /** Full width in place of a centred column. */
  compact?: boolean
  containerRef?: Ref<HTMLDivElement>
  /** The index counts the tasks of the whole text, as `findMarkdownTasks` does. Without it, boxes can't be ticked. */
  onTaskCheckboxChange?(index: number, checked: boolean): void
}

/** A Markdown note as a read-only page. */
export function MarkdownPreview(_props: MarkdownPreviewProps) {
  return null
}
