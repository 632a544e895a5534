import type { ServerVersionInfo } from '@/api/records'
import { compareVersions } from '@/lib/compareVersions'

export interface PageVersion {
  version: string
  /** The file name of its main script. */
  bundleId: string | undefined
  isAndroidApp: boolean
}

/** Identifies a dismissed notice. It appears again for another build, even of the same version. */
export function getDismissalKey({ frontendBuildId, appVersion }: ServerVersionInfo, { bundleId }: PageVersion): string {
  return frontendBuildId && bundleId && frontendBuildId !== bundleId ? `build:${frontendBuildId}` : appVersion
}

type VersionNotice =
  /** The server has a newer version. A reload loads it. */
  | { kind: 'newer'; version: string }
  /** The server no longer supports this version of the app. */
  | { kind: 'too-old'; version: string }

export function findVersionNotice(
  server: ServerVersionInfo,
  page: PageVersion,
  dismissedKey: string,
): VersionNotice | null {
  const { appVersion, minClientVersion } = server
  if (page.isAndroidApp && minClientVersion && compareVersions(page.version, minClientVersion) < 0) {
    return { kind: 'too-old', version: minClientVersion }
  }
  if (!appVersion || appVersion === '0.0.0' || appVersion === page.version) return null
  if (compareVersions(page.version, appVersion) > 0 || getDismissalKey(server, page) === dismissedKey) return null
  return { kind: 'newer', version: appVersion }
}
