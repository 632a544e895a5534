/*
 * Sends the image and video buttons down one of two paths: a direct insert command, or, in the
 * mobile layout, a sheet that is given a callback into `insertFiles`.
 */
import { insertImageFromFile } from '../commands/insertMedia'
import type { EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { insertFiles, insertVideoFromFile } from './insertFiles'
import type { MediaKind } from './mediaFiles'
import { isMobileMediaLayout } from './mobileMediaLayout'

/* Actions of the buttons for images and videos. Phones open a sheet in which several files can be chosen. */

export function insertPictures(session: EditorSession): void {
  if (isMobileMediaLayout()) openMediaSheet(session, 'image')
  else void insertImageFromFile(session)
}

export function insertVideos(session: EditorSession): void {
  if (isMobileMediaLayout()) openMediaSheet(session, 'video')
  else void insertVideoFromFile(session)
}

function openMediaSheet(session: EditorSession, kind: MediaKind): void {
  if (!session.editor) return
  // Captured once when the sheet opens: later calls still name this note after another is opened,
  // and they share one map, so a retry finds the anchor that an earlier call stored.
  const targetNote = {
    noteId: session.getNote().id,
    schema: session.editor.schema,
    retryAnchors: new Map<File, InsertAnchor>(),
  }
  session.mediaSheet.set({
    kind,
    insert: (files, onProgress) => insertFiles(session, files, 'editor', { onProgress, targetNote }),
  })
}
