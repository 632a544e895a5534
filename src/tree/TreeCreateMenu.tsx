/*
 * Renders the menu for creating a node or importing into one, and works out where it opens. The
 * request it receives doubles as the open state: null renders nothing. The id of a chosen entry is
 * taken apart and becomes a call of onCreate or onImport with the request's parentId, where null
 * stands for the root. Closing is up to the parent, which owns the request.
 */
import { File, FileCode, FileText, Folder, Link } from 'lucide-react'
import { type RefObject, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { ContextMenu } from '@/ui/ContextMenu'
import type { NodeKind, TreeImportKind } from './model'

export interface CreateMenuRequest {
  parentId: string | null
  anchor: Pick<DOMRect, 'top' | 'right' | 'bottom'>
}

interface TreeCreateMenuProps {
  menu: CreateMenuRequest | null
  menuRef: RefObject<HTMLDivElement | null>
  onCreate(parentId: string | null, kind: NodeKind): void
  onImport(parentId: string | null, kind: TreeImportKind): void
}

/**
 * The position is computed before the menu is in the page, so it relies on this fixed size. If
 * entries are added or removed, the height has to follow.
 */
const menuSize = { width: 192, height: 284 }
const margin = 8
const gap = 6

export function TreeCreateMenu({ menu, menuRef, onCreate, onImport }: TreeCreateMenuProps) {
  const { t } = useTranslation()
  const items = useMemo(
    () => [
      { id: 'note', label: t('tree.create.note'), icon: <File className="size-3.5" /> },
      { id: 'markdown', label: t('tree.create.markdown'), icon: <FileCode className="size-3.5" /> },
      { id: 'folder', label: t('tree.create.folder'), icon: <Folder className="size-3.5" /> },
      { id: 'line', label: '', separator: true },
      { id: 'import:markdown', label: t('treeImports.markdown'), icon: <FileCode className="size-3.5" /> },
      { id: 'import:word', label: t('treeImports.word'), icon: <FileText className="size-3.5" /> },
      { id: 'import:article', label: t('treeImports.article'), icon: <Link className="size-3.5" /> },
    ],
    [t],
  )

  if (!menu) return null
  return (
    <ContextMenu
      open
      {...placeCreateMenu(menu.anchor, { width: window.innerWidth, height: window.innerHeight })}
      items={items}
      menuRef={menuRef}
      header={t(menu.parentId ? 'tree.create.inNode' : 'tree.create.atRoot')}
      hint={t('treeImports.hint')}
      onAction={(id) => {
        // 'import:word' splits into 'import' and 'word' and goes to onImport; 'note' has no second
        // part and goes to onCreate.
        const [kind = '', imported] = id.split(':')
        if (imported) onImport(menu.parentId, imported as TreeImportKind)
        else onCreate(menu.parentId, kind as NodeKind)
      }}
    />
  )
}

/** Below the button and aligned with its right edge; above it near the bottom of the window. */
function placeCreateMenu(
  anchor: CreateMenuRequest['anchor'],
  view: { width: number; height: number },
): { x: number; y: number } {
  // In a window 800 high with a button from 600 to 624, below is 630. 630 + 284 exceeds 792, so
  // the menu opens above, at 600 - 284 - 6 = 310.
  const below = anchor.bottom + gap
  const fits = below + menuSize.height <= view.height - margin
  return {
    x: clamp(anchor.right - menuSize.width, margin, view.width - menuSize.width - margin),
    y: fits ? below : Math.max(margin, anchor.top - menuSize.height - gap),
  }
}
