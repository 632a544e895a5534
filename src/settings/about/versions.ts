/*
 * Turns version strings, release links and updater states into values that can be shown. Versions
 * are compared for equality only, not by order, and nothing here keeps state.
 */
import type { LatestReleaseInfo } from '@/api/records'
import { APP_VERSION } from '@/lib/appVersion'
import type { DesktopUpdateStatus } from '@/platform/desktopBridge'

/** 'refresh' if client and server have different versions, whichever is newer. */
export function compareServerVersion(
  serverVersion: string,
  clientVersion = APP_VERSION,
): 'refresh' | 'match' | undefined {
  // An empty version means that there is nothing to compare, which differs from a match.
  if (!serverVersion) return undefined
  return serverVersion !== '0.0.0' && serverVersion !== clientVersion ? 'refresh' : 'match'
}

export function isUpgrade(
  { available, version }: LatestReleaseInfo,
  serverVersion: string,
  clientVersion = APP_VERSION,
): boolean {
  // The release must differ from both sides: 1.4.6 is not offered if either the client or the
  // server has it.
  return available && version !== clientVersion && version !== serverVersion
}

export const getReleaseListUrl = (htmlUrl: string) => htmlUrl.replace(/\/releases\/tag\/[^/]+$/, '/releases')

export function formatDesktopUpdateStatus(
  { status, version = '?', percent, message }: DesktopUpdateStatus,
  isChinese = true,
): string {
  // Each pair holds the Chinese text at index 0 and the English one at index 1.
  const texts: Partial<Record<string, string[]>> = {
    checking: ['正在检查更新…', 'Checking for updates…'],
    'not-available': ['已是最新版本', 'This is the newest version'],
    available: [`发现新版本 v${version}，准备下载`, `Version ${version} found, about to download`],
    downloading: ['正在下载', 'Downloading'],
    downloaded: [
      `新版本 v${version} 已下载，将在下次重启时安装`,
      `Version ${version} is downloaded and will be installed at the next start`,
    ],
    error: [`更新失败：${message || '未知错误'}`, `The update failed: ${message || 'unknown error'}`],
  }
  const text = texts[status ?? '']?.[isChinese ? 0 : 1] ?? ''
  // The type check, unlike a truth check, keeps 0, which is shown as "0.0%".
  return status === 'downloading' && typeof percent === 'number' ? `${text} ${percent.toFixed(1)}%` : text
}
