import { inlineText } from '@/i18n/inlineTexts'
import { formatBytes } from '@/lib/formatBytes'
import { formatNumericTime } from '@/lib/formatDate'
import type { DesktopUpdatePhase, DesktopUpdateStatus } from '@/platform/desktopBridge'

/** What the shell's records mean, and how they read. */

type Words = readonly [zh: string, en: string]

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

/** Newer shells name the phase themselves. */
export function getDesktopUpdatePhase(status: DesktopUpdateStatus | null): DesktopUpdatePhase {
  return status?.phase || phases[status?.status ?? ''] || 'idle'
}

export function describeDesktopUpdate(status: DesktopUpdateStatus | null): string {
  const { version = '?', percent, message, installOnQuit } = status ?? {}
  const done = `${clampPercent(percent).toFixed(1)}%`
  const lines: Record<DesktopUpdatePhase, Words> = {
    idle: ['等待检查', 'Not checked yet'],
    checking: ['正在检查新版本…', 'Looking for a new version…'],
    'up-to-date': ['当前已是最新版本', 'This is the newest version'],
    'update-available': [`发现新版本 v${version}`, `Version ${version} is available`],
    downloading: [`正在下载 ${done}`, `Downloading, ${done}`],
    downloaded: installOnQuit
      ? ['已下载，退出应用时安装', 'Downloaded, to be installed when the application quits']
      : ['更新已下载完成', 'The update is downloaded'],
    installing: message ? [message, message] : ['正在准备安装…', 'Preparing to install…'],
    error: [`更新失败：${message || '未知错误'}`, `The update failed: ${message || 'unknown error'}`],
  }
  return inlineText(lines[getDesktopUpdatePhase(status)] ?? lines.idle)
}

/** In a few words and as plain text, whatever the release's author wrote them in. */
export function cleanReleaseNotes(notes: unknown, limit = 1400): string {
  if (typeof notes !== 'string') return ''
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
  while (value >= 1024) value /= 1024
  return formatBytes(bytes, { decimals: value >= 100 ? 0 : value >= 10 ? 1 : 2, largestUnit: 'GB' })
}

export function clampPercent(value: unknown): number {
  const percent = Number(value)
  return Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : 0
}

export function formatLastUpdateCheck(time: string): string {
  return formatNumericTime(time) || inlineText(['尚未检查', 'Never'])
}

/** The release names an installer that isn't there: only the release's own page helps. */
export function isMissingUpdateAsset({ errorStage, message = '' }: DesktopUpdateStatus): boolean {
  return errorStage === 'download' && missingAsset.test(message)
}

const missingAsset = /\b404\b|not[ -]?found|does not exist|no such file|asset.*(?:missing|不存在)|更新文件.*未正确发布/i

export function describeMissingUpdateAsset({ version, currentVersion }: DesktopUpdateStatus): string {
  const [target, current] = [version && `v${version}`, currentVersion && `v${currentVersion}`]
  return inlineText([
    `已检测到 ${target || '目标版本'}，但 Release 中缺少更新元数据引用的安装包。${current || '当前版本'} 可继续安全使用，请前往下载页手动安装。`,
    `${target || 'The new version'} was found, but its release lacks the installer that it names. ${current || 'This version'} is safe to use. Please install the new one by hand from the download page.`,
  ])
}
