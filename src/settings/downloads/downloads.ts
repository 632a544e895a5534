import type { ReleaseAsset } from '@/api/records'

type ReleaseAssetCategory = ReleaseCategory | 'other'

export type DownloadMirror = { id: string; label: string } & (
  | { kind: 'proxy'; prefix: string }
  /** A code host that republishes the releases, as far as their files are small enough for it. */
  | { kind: 'repository'; site: string; owner: string; repo: string }
)

/** In the order of the list. */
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

const byEnding: readonly [ending: string, category: ReleaseCategory][] = [
  ['.dmg', 'mac'],
  ['.pkg', 'mac'],
  ['.appimage', 'linux-app'],
  ['.deb', 'linux-deb'],
  ['.rpm', 'linux-rpm'],
  ['.apk', 'android'],
  ['.fpk', 'fpk'],
  ['.upk', 'upk'],
]

/** None is known that we could vouch for: whoever stands in between may hand out anything. */
export const DOWNLOAD_MIRRORS: readonly DownloadMirror[] = []
/** Starts a server in a container; empty until there is an image. */
export const DOCKER_RUN_COMMAND: string = ''

export function classifyReleaseAsset(fileName: string): ReleaseAssetCategory {
  const name = fileName.toLowerCase()
  if (name.endsWith('.exe')) return name.includes('portable') ? 'win-portable' : 'win-setup'
  const known = byEnding.find(([ending]) => name.endsWith(ending))
  if (known) return known[1]
  return name.startsWith('sorna-clipper') && name.endsWith('.zip') ? 'clipper' : 'other'
}

/** What a release offers to people, by platform; checksums and manifests are left out. */
export function groupReleaseAssets(
  assets: readonly ReleaseAsset[],
): { category: ReleaseCategory; assets: ReleaseAsset[] }[] {
  return releaseCategories
    .map((category) => ({ category, assets: assets.filter(({ name }) => classifyReleaseAsset(name) === category) }))
    .filter(({ assets }) => assets.length > 0)
}

/** The mirror that has the file, of the one that was chosen. */
export function mirrorFor(name: string, chosen: DownloadMirror | undefined): DownloadMirror | undefined {
  return chosen?.kind === 'repository' && !isMirroredAsset(name) ? undefined : chosen
}

const isMirroredAsset = (name: string) => /\.(?:exe|apk|zip|deb)$/i.test(name)

export function buildMirrorDownloadUrl(address: string, name: string, tag: string, mirror?: DownloadMirror): string {
  if (!mirror) return address
  if (mirror.kind === 'proxy') return mirror.prefix + address
  const version = tag.startsWith('v') ? tag : `v${tag}`
  return `${mirror.site}/${mirror.owner}/${mirror.repo}/releases/download/${version}/${encodeURIComponent(name)}`
}
