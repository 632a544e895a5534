/*
 * Connects the outline view with the shared tree host and chooses its density.
 */
import { DesktopKnowledgeTree } from './DesktopKnowledgeTree'
import { TreeHost } from './TreeHost'
import { useMobileTreeCompact } from './treePrefs'
import type { TreeVariant } from './useTreeNodes'

interface DesktopKnowledgeTreeHostProps {
  variant?: TreeVariant
  className?: string
}

/** The content tree as an outline. Phones have a compact mode. */
export function DesktopKnowledgeTreeHost({ variant = 'desktop', className }: DesktopKnowledgeTreeHostProps) {
  // The preference affects phones only. There it sets 30 as row height and replaces the given
  // class; otherwise the height is left to the host.
  const isDense = useMobileTreeCompact() && variant === 'mobile'
  return (
    <TreeHost
      variant={variant}
      rowHeight={isDense ? 30 : undefined}
      View={DesktopKnowledgeTree}
      className={isDense ? 'sorna-mobile-tree-density' : className}
    />
  )
}
