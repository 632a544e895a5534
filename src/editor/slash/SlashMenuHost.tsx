/*
 * Opens, updates and closes the command menu in response to the slash events on the window.
 * Choosing an entry first removes the typed command from the text and then runs the entry's
 * action.
 */
import { useEffect, useState } from 'react'
import { useRichTextEditor } from '../editorContext'
import { SlashCommandMenu } from './SlashCommandMenu'
import { closeSlashMenu, getSlashSourceId, type SlashMenuEvents, type SlashMenuPosition } from './slashCommands'
import type { SlashCommandItem } from './slashItems'
import { slashKey } from './slashState'

export function SlashMenuHost({ items }: { items: readonly SlashCommandItem[] }) {
  const { editor, session } = useRichTextEditor()
  const [menu, setMenu] = useState<{ query: string; position: SlashMenuPosition } | null>(null)

  useEffect(() => {
    const ownSourceId = getSlashSourceId(editor)
    const listen = <T extends keyof SlashMenuEvents>(name: T, handler: (detail: SlashMenuEvents[T]) => void) => {
      const listener = (event: Event) => {
        const { detail } = event as CustomEvent<SlashMenuEvents[T] | null>
        // All editors send their events to the same window, so those of others are skipped. An
        // event without a `sourceId` is accepted by every host.
        if (detail && (!detail.sourceId || detail.sourceId === ownSourceId)) handler(detail)
      }
      window.addEventListener(name, listener)
      return () => window.removeEventListener(name, listener)
    }
    const unsubscribers = [
      listen('slash-activate', ({ query, top, left, bottom }) =>
        setMenu({ query, position: bottom === undefined ? { top, left } : { top, left, bottom } }),
      ),
      listen('slash-query', ({ query }) => setMenu((before) => before && { ...before, query })),
      listen('slash-deactivate', () => setMenu(null)),
    ]
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }, [editor])

  if (!menu) return null
  const close = () => {
    // Hides the menu even if the plugin is already inactive, in which case `closeSlashMenu` does
    // nothing.
    setMenu(null)
    closeSlashMenu(editor)
  }

  const select = ({ action }: SlashCommandItem) => {
    // The "/" may have moved since it was typed.
    const { active, from } = slashKey.getState(editor.state) ?? { active: false, from: 0 }
    // Range and caret are read before `close()`, which makes the plugin inactive.
    const { from: caret } = editor.state.selection
    close()
    const chain = editor.chain().focus()
    // For "/tab" typed at 5, the caret is at 9 and 5–9 is deleted, including the slash.
    if (active && from < caret) chain.deleteRange({ from, to: caret })
    chain.run()
    // Runs last, so that the action finds the text without the command.
    action(session)
  }
  return <SlashCommandMenu editor={editor} items={items} {...menu} onSelect={select} onClose={close} />
}
