import { t } from '@/i18n'
import { twoDigits } from '@/lib/dateKeys'
import { nameOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import '@/editor/texts'

const posterWidth = 640
const maxPosterLength = 1_500_000

/** Formats a duration as "1:02:05" or "0:59"; "--:--" if it is unknown. */
export function formatVideoDuration(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '--:--'
  const total = Math.floor(seconds)
  const [hours, minutes] = [Math.floor(total / 3600), Math.floor((total % 3600) / 60)]
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(total % 60)}` : `${minutes}:${twoDigits(total % 60)}`
}

export async function togglePlaying(player: HTMLVideoElement): Promise<void> {
  if (!player.paused && !player.ended) {
    player.pause()
    return
  }
  try {
    await player.play()
  } catch (error) {
    // AbortError: paused again before the first frame.
    if (nameOf(error) !== 'AbortError') toast.error(t('video.notPlayable'))
  }
}

type OlderPlayer = HTMLVideoElement & { webkitRequestFullscreen?(): void; webkitEnterFullscreen?(): void }

/** Opens the video full-screen and starts it: before the first playback it has no native controls. */
export function playFullscreen(player: OlderPlayer): void {
  if (player.requestFullscreen) {
    player.requestFullscreen().catch(() => {}) // may be forbidden by the embedding page
  } else if (player.webkitRequestFullscreen) player.webkitRequestFullscreen()
  else player.webkitEnterFullscreen?.()
  if (player.paused) void togglePlaying(player)
}

/** Uses the first frame as poster, once per video: some web views show nothing before playback. */
export function captureVideoPoster(player: HTMLVideoElement): void {
  if (player.dataset.sornaPosterAttempted === '1' || player.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return
  player.dataset.sornaPosterAttempted = '1'
  // A frame that was never presented would be drawn black.
  if (player.requestVideoFrameCallback) player.requestVideoFrameCallback(() => drawPoster(player))
  else drawPoster(player)
}

function drawPoster(player: HTMLVideoElement): void {
  const { videoWidth, videoHeight } = player
  if (!videoWidth || !videoHeight) return
  const scale = Math.min(1, posterWidth / videoWidth)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(videoWidth * scale))
  canvas.height = Math.max(1, Math.round(videoHeight * scale))
  try {
    canvas.getContext('2d')?.drawImage(player, 0, 0, canvas.width, canvas.height)
    const poster = canvas.toDataURL('image/jpeg', 0.76)
    if (poster.length < maxPosterLength) player.poster = poster
  } catch {
    // Frames of cross-origin videos can't be read.
  }
}
