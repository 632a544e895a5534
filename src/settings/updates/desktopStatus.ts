/*
 * Turns what the desktop shell reports about an update into phases, texts and numbers for display.
 * Most functions start from a status whose fields may be absent, and fall back to a neutral result
 * instead of failing. The phase is the common ground: the texts here and the updater's decisions
 * both rest on `getDesktopUpdatePhase`.
 */
import { hasText, t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { formatBytes } from '@/lib/formatBytes'
import { formatNumericTime } from '@/lib/formatDate'
import type { DesktopUpdatePhase, DesktopUpdateStatus } from '@/platform/desktopBridge'
import '../texts'

/**
 * Keyed by string, so that a status unknown to this table can be looked up too; it gives undefined
 * and ends as `idle`.
 */
const phases: Record<string, DesktopUpdatePhase> = {
  checking: 'checking',
  available: 'update-available',
  downloading: 'downloading',
  downloaded: 'downloaded',
  'preparing-install': 'installing',
  installing: 'installing',
  'not-available': 'up-to-date',
  error: 'error',
}

/**
 * The word boundaries keep longer numbers out: "HTTP 404" matches, "port 40404 refused" doesn't.
 */
const missingAsset = /\b404\b|not[ -]?found|does not exist|no such file|asset.*(?:missing|不存在)|更新文件.*未正确发布/i

/** Newer shells send the phase. For older ones, it is derived from `status`. */
export function getDesktopUpdatePhase(status: DesktopUpdateStatus | null): DesktopUpdatePhase {
  return status?.phase || phases[status?.status ?? ''] || 'idle'
}

export function describeDesktopUpdate(status: DesktopUpdateStatus | null): string {
  const { version = '?', percent, message, installOnQuit } = status ?? {}
  const phase = getDesktopUpdatePhase(status)
  // Order counts: the shell's own message about a running installation wins over the translated
  // text.
  if (phase === 'installing' && message) return message
  if (phase === 'downloaded' && installOnQuit) return t('desktopUpdatePhases.waitsForQuit')
  const key = `desktopUpdatePhases.${phase}`
  const reason = message || t('desktopUpdatePhases.unknownError')
  // A phase sent by the shell may have no text here; it is then described as idle.
  return t(hasText(key) ? key : 'desktopUpdatePhases.idle', {
    version,
    done: `${clampPercent(percent).toFixed(1)}%`,
    reason,
  })
}

/** Shortened plain text, from HTML or Markdown. */
export function cleanReleaseNotes(notes: unknown, limit = 1400): string {
  if (typeof notes !== 'string') return ''
  // Line ends come first, since blank lines written with \r\n would otherwise escape the later
  // \n{3,}. Trimming before the cut keeps outer blanks from using up the limit.
  return notes
    .replace(/\r\n?/g, '\n')
    .replace(/<[^>]*>/g, ' ')
    .replace(/^#{1,6}[ \t]+/gm, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, limit)
}

export function formatDownloadSize(bytes: number | undefined): string {
  if (!bytes || !(bytes > 0)) return '—'
  let value = bytes
  // Finds the leading number in its unit to choose the decimals: 1536 becomes 1.5 and gets two,
  // 150 MB becomes 150 and gets none.
  while (value >= 1024) value /= 1024
  return formatBytes(bytes, { decimals: value >= 100 ? 0 : value >= 10 ? 1 : 2, largestUnit: 'GB' })
}

export function clampPercent(value: unknown): number {
  // Undefined becomes NaN and thus 0; 130 is cut to 100.
  const percent = Number(value)
  return Number.isFinite(percent) ? clamp(percent, 0, 100) : 0
}

export const formatLastUpdateCheck = (time: string) => formatNumericTime(time) || t('desktopUpdates.never')

/** The release lists an installer that doesn't exist: the user has to download it from the release page. */
export function isMissingUpdateAsset({ errorStage, message = '' }: DesktopUpdateStatus): boolean {
  return errorStage === 'download' && missingAsset.test(message)
}

export function describeMissingUpdateAsset({ version, currentVersion }: DesktopUpdateStatus): string {
  const [target, current] = [version && `v${version}`, currentVersion && `v${currentVersion}`]
  return t('desktopUpdates.wasFoundButIts', {
    value: target || t('desktopUpdates.targetVersion'),
    value2: current || t('desktopUpdates.ownVersion'),
  })
}
