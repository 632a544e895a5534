import { useEffect, useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { useRichTextEditor } from '../editorContext'
import { TableCellMenu } from '../tables/TableCellMenu'
import { ImageBubble } from './ImageBubble'
import { ImageSheet } from './ImageSheet'
import { LinkBubble } from './LinkBubble'
import { TextBubble } from './TextBubble'
import { createBubbleMenus, trackBubbleMenus } from './trackBubbleMenus'

/** The menus next to the selection. Read-only notes have none. */
export function BubbleMenus() {
  const { editor, session, isGuest, isPhone } = useRichTextEditor()
  const [menus] = useState(createBubbleMenus)
  const menu = useObservableValue(menus.selection)
  const link = useObservableValue(menus.link)
  useEffect(() => trackBubbleMenus(editor, menus), [editor, menus])

  // While the format painter is armed, selecting text applies the format and shows no menu.
  const isPainting = useObservableValue(session.formatPainter.isArmed)
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the format painter starts and ends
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
