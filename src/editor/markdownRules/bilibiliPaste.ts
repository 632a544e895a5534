/*
 * Turns a paste that consists of one Bilibili address into a video node. The DOM paste listener
 * runs before ProseMirror's own paste handling; returning true ends the handling there, while
 * false passes the event on unchanged.
 */
import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { resolveVideoEmbed } from '@/content/schema/resolveVideoEmbed'
import { setCaretAfter } from '@/content/schema/typedBlock'
import { insertionEnd } from '../insertAnchor'

/** Inserts the player for a pasted Bilibili address. Runs before all other paste handlers. */
export const bilibiliVideoPaste = Extension.create({
  name: 'bilibiliVideoPaste',

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('bilibiliVideoPaste'),
        props: { handleDOMEvents: { paste: pasteVideo } },
      }),
    ]
  },
})

function pasteVideo(view: EditorView, event: ClipboardEvent): boolean {
  const { selection, schema, tr } = view.state
  const data = event.clipboardData
  // Code blocks keep the address as text, and selected text isn't replaced by a player.
  if (!data || !view.editable || !selection.empty || selection.$from.parent.type.spec.code) return false
  const attributes = resolveBilibiliPaste(data.getData('text/plain') || data.getData('text/uri-list'))
  if (!attributes || !schema.nodes.video) return false
  try {
    tr.replaceSelectionWith(schema.nodes.video.create(attributes))
    setCaretAfter(tr, insertionEnd(tr, selection.to))
    view.dispatch(tr)
    // The event is cancelled only after the dispatch has succeeded. If creating or inserting the
    // node throws, the ordinary paste still takes place.
    event.preventDefault()
    return true
  } catch (error) {
    console.warn('[bilibili-video-paste] insert failed', error)
    return false
  }
}

interface BilibiliVideo {
  src: string
  platform: 'bilibili'
  kind: 'iframe'
  originalUrl: string
}

function resolveBilibiliPaste(text: string | null | undefined): BilibiliVideo | null {
  const originalUrl = (text ?? '').trim()
  // White space inside the trimmed text means that more than an address was pasted, so the
  // ordinary paste keeps the rest.
  if (!originalUrl || /\s/.test(originalUrl)) return null
  const embed = resolveVideoEmbed(originalUrl)
  if (embed?.platform !== 'bilibili' || embed.kind !== 'iframe') return null
  return { src: embed.embedUrl, platform: 'bilibili', kind: 'iframe', originalUrl }
}
