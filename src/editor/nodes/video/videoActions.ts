/*
 * Defines what a user can do with a shown video, from playing it to deleting it. `isOffered`
 * decides whether an action applies at the moment and `run` performs it; both get the same
 * `ShownVideo` and read the node's attributes and the player's state when called. Replacing takes
 * the longest path: the picked file is checked, passed to the media sheet, uploaded, and then
 * swapped into the document.
 */
import { CirclePause, CirclePlay, Copy, Download, FileVideo, type LucideIcon, Maximize, Trash2 } from 'lucide-react'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import { type VideoAttributes, videoAttrsFromUpload } from '@/content/schema/video'
import { downloadAttachment } from '@/files/download'
import { type TextIn, t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { pickFile } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import { replaceMedia } from '../../commands/replacePicture'
import type { EditorSession } from '../../editorSession'
import { isEditorWritable } from '../../isEditorWritable'
import { classifyMediaFiles } from '../../media/mediaFiles'
import { type OnFileProgress, uploadEditorVideo, uploadFailureReason } from '../../media/uploads'
import type { NodeViewProps } from '../componentNodeView'
import { playFullscreen, togglePlaying } from './player'
import '@/editor/texts'

export interface ShownVideo {
  view: NodeViewProps
  player: HTMLVideoElement
  /** null if the video is shown outside an editor. */
  session: EditorSession | null
}

interface VideoAction {
  name: TextIn<'video'>
  icon: LucideIcon
  danger?: boolean
  isOffered?(video: ShownVideo): boolean
  run(video: ShownVideo): unknown
}

const attributesOf = ({ view }: ShownVideo) => view.node.attrs as VideoAttributes

/**
 * `||` instead of `??`, so that an empty `originalUrl` also falls back to `src`.
 */
const addressOf = (video: ShownVideo) => attributesOf(video).originalUrl || attributesOf(video).src

/**
 * A video that has played to its end counts as paused, so it offers play and not pause.
 */
const isPaused = ({ player }: ShownVideo) => player.paused || player.ended

const isWritable = ({ view }: ShownVideo) => isEditorWritable(view.editor)

export const videoActions: readonly VideoAction[] = [
  { name: 'play', icon: CirclePlay, isOffered: isPaused, run: ({ player }) => togglePlaying(player) },
  {
    name: 'pause',
    icon: CirclePause,
    isOffered: (video) => !isPaused(video),
    run: ({ player }) => togglePlaying(player),
  },
  { name: 'fullscreen', icon: Maximize, run: ({ player }) => playFullscreen(player) },
  {
    name: 'replace',
    icon: FileVideo,
    // Outside an editor, `session` is null and the comparison is with undefined, so replacing
    // isn't offered. `!video.session?.isGuest()` would be true there.
    isOffered: (video) => isWritable(video) && video.session?.isGuest() === false,
    run: replaceVideo,
  },
  { name: 'download', icon: Download, isOffered: (video) => isDownloadAllowed(addressOf(video)), run: downloadVideo },
  { name: 'copyAddress', icon: Copy, run: copyVideoAddress },
  { name: 'delete', icon: Trash2, danger: true, isOffered: isWritable, run: deleteVideo },
]

async function downloadVideo(video: ShownVideo): Promise<void> {
  try {
    await downloadAttachment(addressOf(video), attributesOf(video).filename || 'video')
  } catch (error) {
    console.error('[editor] download video failed:', error)
    toast.error(t('video.notDownloaded'))
  }
}

async function copyVideoAddress(video: ShownVideo): Promise<void> {
  if (await copyTextToClipboard(addressOf(video))) toast.success(t('video.addressCopied'))
  else toast.error(t('video.copyFailed'))
}

function deleteVideo({ view }: ShownVideo): void {
  // ProseMirror documents are immutable: if the state still has the same object afterwards,
  // nothing was deleted.
  const { doc } = view.editor.state
  view.deleteNode()
  if (view.editor.state.doc === doc) toast.error(t('video.notDeleted'))
}

/** Uploads the new file in the media sheet, which shows the progress and offers a retry. */
async function replaceVideo({ view, session }: ShownVideo): Promise<void> {
  // Read before the file dialog opens, because the node may change while the user chooses.
  // `replaceMedia` gets this `src` later to find the video that was meant.
  const { src } = view.node.attrs as VideoAttributes
  const file = await pickFile('video/*')
  if (!file || !session) return
  const [chosen] = classifyMediaFiles([file])
  if (chosen?.kind !== 'video' || chosen.isRefused) {
    // A refused video shows its own error. Another kind of file, or a refusal without a text, gets
    // the general message.
    toast.error((chosen?.kind === 'video' && chosen.error) || t('tiptap.videoFileInvalid'))
    return
  }
  // Each call uploads the picked file with an anchor of its own, so a repeated call doesn't depend
  // on the anchor that the failed one released.
  const insert = (_files: readonly File[], onProgress: OnFileProgress) =>
    uploadReplacement({ view, session, src, file, onProgress })
  session.mediaSheet.set({ kind: 'video', files: [file], insert })
}

interface Replacement {
  view: NodeViewProps
  session: EditorSession
  src: string
  file: File
  onProgress: OnFileProgress
}

async function uploadReplacement({ view, session, src, file, onProgress }: Replacement): Promise<void> {
  const position = view.getPos() ?? 0
  // Created before the first `await`, while `position` is still right: edits during the upload can
  // shift the video.
  const anchor = session.anchors.create(position, position + 1)
  onProgress(file, 'uploading')
  try {
    const upload = await uploadEditorVideo({ noteId: session.getNote().id, file, source: 'editor' })
    // A falsy result means that the upload succeeded but the video wasn't replaced, so the sheet
    // is told of a failure too.
    if (replaceMedia(session, anchor, { type: 'video', src }, { ...videoAttrsFromUpload(upload) })) {
      onProgress(file, 'done')
      toast.success(t('video.replaced'))
    } else onProgress(file, 'failed', t('video.gone'))
  } catch (error) {
    console.error('[editor] replace video failed:', error)
    onProgress(file, 'failed', uploadFailureReason(error))
  } finally {
    session.anchors.release(anchor)
  }
}
