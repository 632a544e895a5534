import { useEffect, useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from '../editorContext'
import { TableCellMenu } from '../tables/TableCellMenu'
import { ImageBubble } from './ImageBubble'
import { ImageSheet } from './ImageSheet'
import { LinkBubble } from './LinkBubble'
import { TextBubble } from './TextBubble'
import { createBubbleMenus, trackBubbleMenus } from './trackBubbleMenus'

/** The menus that follow the selection. A note that can't be edited has none. */
export function BubbleMenus() {
  const { editor, session, isGuest, isPhone } = useRichTextEditor()
  const [menus] = useState(createBubbleMenus)
  const menu = useObservableValue(menus.selection)
  const link = useObservableValue(menus.link)
  useEffect(() => trackBubbleMenus(editor, menus), [editor, menus])

  // The next selection is the painter's, and what it has painted needs no menu.
  const isPainting = useObservableValue(session.formatPainter.isArmed)
  // biome-ignore lint/correctness/useExhaustiveDependencies: both when it takes a format and when it is done
  useEffect(() => menus.selection.set(null), [menus, isPainting])

  const close = () => menus.selection.set(null)
  if (isPainting) return null
  return (
    <>
      {link && <LinkBubble menu={link} menus={menus} />}
      {menu?.kind === 'text' && <TextBubble menu={menu} />}
      {menu?.kind === 'image' && !isGuest && (isPhone ? <ImageSheet onClose={close} /> : <ImageBubble menu={menu} />)}
      <TableCellMenu menu={menu?.kind === 'table' ? menu : null} onClose={close} />
    </>
  )
}
