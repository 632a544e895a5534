import type { ReleaseAsset } from '@/api/records'

type ReleaseAssetCategory = ReleaseCategory | 'other'

export type DownloadMirror = { id: string; label: string } & (
  | { kind: 'proxy'; prefix: string }
  /** A code host that republishes the releases, except files above its size limit. */
  | { kind: 'repository'; site: string; owner: string; repo: string }
)

/** In display order. */
const releaseCategories = [
  'win-setup',
  'win-portable',
  'mac',
  'linux-app',
  'linux-deb',
  'linux-rpm',
  'android',
  'fpk',
  'upk',
  'clipper',
] as const

export type ReleaseCategory = (typeof releaseCategories)[number]

const categoryByExtension: readonly [ending: string, category: ReleaseCategory][] = [
  ['.dmg', 'mac'],
  ['.pkg', 'mac'],
  ['.appimage', 'linux-app'],
  ['.deb', 'linux-deb'],
  ['.rpm', 'linux-rpm'],
  ['.apk', 'android'],
  ['.fpk', 'fpk'],
  ['.upk', 'upk'],
]

/** Empty: we know no mirror that we could vouch for. */
export const DOWNLOAD_MIRRORS: readonly DownloadMirror[] = []
/** The command that starts the server in a container. '' until an image is published. */
export const DOCKER_RUN_COMMAND: string = ''

export function classifyReleaseAsset(fileName: string): ReleaseAssetCategory {
  const name = fileName.toLowerCase()
  if (name.endsWith('.exe')) return name.includes('portable') ? 'win-portable' : 'win-setup'
  const match = categoryByExtension.find(([ending]) => name.endsWith(ending))
  if (match) return match[1]
  return name.startsWith('sorna-clipper') && name.endsWith('.zip') ? 'clipper' : 'other'
}

/** Groups the downloads of a release by platform, without checksums and manifests. */
export function groupReleaseAssets(
  assets: readonly ReleaseAsset[],
): { category: ReleaseCategory; assets: ReleaseAsset[] }[] {
  return releaseCategories
    .map((category) => ({ category, assets: assets.filter(({ name }) => classifyReleaseAsset(name) === category) }))
    .filter(({ assets }) => assets.length > 0)
}

export function findMirror(fileName: string, selected: DownloadMirror | undefined): DownloadMirror | undefined {
  return selected?.kind === 'repository' && !isMirroredAsset(fileName) ? undefined : selected
}

const isMirroredAsset = (name: string) => /\.(?:exe|apk|zip|deb)$/i.test(name)

export function buildMirrorDownloadUrl(url: string, fileName: string, tag: string, mirror?: DownloadMirror): string {
  if (!mirror) return url
  if (mirror.kind === 'proxy') return mirror.prefix + url
  const version = tag.startsWith('v') ? tag : `v${tag}`
  return `${mirror.site}/${mirror.owner}/${mirror.repo}/releases/download/${version}/${encodeURIComponent(fileName)}`
}
