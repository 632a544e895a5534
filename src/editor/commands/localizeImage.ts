/*
 * Copies a web image into the note's attachments and points the picture at the copy. The address
 * is checked first, then an anchor holds the picture's place during the import, and the session
 * counts as busy until the import has ended.
 */
import { api } from '@/api'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { selectedImage } from './images'
import { createPictureAnchor, replacePicture } from './replacePicture'
import '../texts'

const attachmentPath = /^\/api\/(?:attachments|files)\//
const nonImagePath = /\.(?:pdf|docx?|xlsx?|pptx?|zip|rar|7z|tar|gz|mp3|mp4|avi|mov|wmv|flv|exe|bat|cmd|sh|ps1)$/
/**
 * Blocks a second import in the same session while one is running; weak keys let closed sessions
 * be freed.
 */
const busySessions = new WeakSet<EditorSession>()

/** true for an image on another server, which can be copied into the note's files. */
export function isLocalizableImageUrl(src: unknown): boolean {
  if (typeof src !== 'string' || !/^https?:\/\//.test(src) || !URL.canParse(src)) return false
  const path = new URL(src).pathname.toLowerCase()
  // Only the lowercased path is tested, so `/b.PDF` is refused, and an attachment path is refused
  // on any host.
  return !attachmentPath.test(path) && !nonImagePath.test(path)
}

/** Saves the selected web image as an attachment of the note. */
export async function localizeSelectedImage(session: EditorSession): Promise<void> {
  const src = selectedImage(session)?.src ?? ''
  if (busySessions.has(session) || !isLocalizableImageUrl(src.trim())) return
  const anchor = createPictureAnchor(session)
  if (!anchor) return
  busySessions.add(session)
  try {
    const upload = api.attachments.importRemoteImage(anchor.noteId, src.trim(), 'image-action')
    const { url } = await toast.during(t('tiptap.imageLocalizing'), upload)
    // If the editor is gone by now, no message is shown, but the cleanup below still runs.
    if (!session.editor) return
    if (replacePicture(session, anchor, src, url)) toast.success(t('tiptap.imageLocalizeSuccess'))
    else toast.error(t('tiptap.imageLocalizeTargetChanged'))
  } catch (error) {
    console.error('Localize selected image failed:', error)
    toast.error(messageOf(error, t('tiptap.imageLocalizeFailed')))
  } finally {
    session.anchors.release(anchor)
    busySessions.delete(session)
  }
}
