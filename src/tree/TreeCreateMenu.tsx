import { File, FileCode, Folder } from 'lucide-react'
import { type RefObject, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { ContextMenu } from '@/ui/ContextMenu'
import type { NodeKind } from './model'

export interface CreateMenuRequest {
  /** null at the root */
  parentId: string | null
  /** The button that opened it. */
  anchor: Pick<DOMRect, 'top' | 'right' | 'bottom'>
}

interface TreeCreateMenuProps {
  menu: CreateMenuRequest | null
  menuRef: RefObject<HTMLDivElement | null>
  onCreate(parentId: string | null, kind: NodeKind): void
}

const size = { width: 192, height: 136 }
const margin = 8
const gap = 6

/** Below its button, flush with the button's right edge, or above it near the bottom of the window. */
export function placeCreateMenu(
  anchor: CreateMenuRequest['anchor'],
  view: { width: number; height: number },
): { x: number; y: number } {
  const below = anchor.bottom + gap
  const fits = below + size.height <= view.height - margin
  return {
    x: Math.max(margin, Math.min(anchor.right - size.width, view.width - size.width - margin)),
    y: fits ? below : Math.max(margin, anchor.top - size.height - gap),
  }
}

/** What can be made here. Its owner opens and closes it. */
export function TreeCreateMenu({ menu, menuRef, onCreate }: TreeCreateMenuProps) {
  const { t } = useTranslation()
  const items = useMemo(
    () => [
      { id: 'note', label: t('fixed.tree.create.note'), icon: <File className="size-3.5" /> },
      { id: 'markdown', label: t('fixed.tree.create.markdown'), icon: <FileCode className="size-3.5" /> },
      { id: 'folder', label: t('fixed.tree.create.folder'), icon: <Folder className="size-3.5" /> },
    ],
    [t],
  )
  if (!menu) return null
  return (
    <ContextMenu
      isOpen
      {...placeCreateMenu(menu.anchor, { width: window.innerWidth, height: window.innerHeight })}
      items={items}
      menuRef={menuRef}
      header={t(menu.parentId ? 'fixed.tree.create.inNode' : 'fixed.tree.create.atRoot')}
      onAction={(kind) => onCreate(menu.parentId, kind as NodeKind)}
    />
  )
}
