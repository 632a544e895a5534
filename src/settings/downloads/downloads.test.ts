/*
 * Checks how file names are sorted into release categories and which address a download gets
 * without a mirror, through a proxy and from a repository mirror.
 */
import { expect, it } from 'vitest'
import { buildMirrorDownloadUrl, classifyReleaseAsset, type DownloadMirror, findMirror } from './downloads'

it.each([
  ['Sorna-Setup-1.2.exe', 'win-setup'],
  ['Sorna-1.2-PORTABLE.exe', 'win-portable'],
  ['sorna.pkg', 'mac'],
  ['Sorna.AppImage', 'linux-app'],
  ['sorna.fpk', 'fpk'],
  ['sorna-clipper-1.zip', 'clipper'],
  ['sources.zip', 'other'],
  ['sorna.exe.sha256', 'other'],
  ['latest.yml', 'other'],
])('knows %s as %s', (name, category) => {
  expect(classifyReleaseAsset(name)).toBe(category)
})

it('links to the selected mirror, or to the original if the mirror lacks the file', () => {
  const address = 'https://releases.example/a b.apk'
  const proxy: DownloadMirror = { id: 'p', label: 'P', kind: 'proxy', prefix: 'https://proxy.example/' }
  const host: DownloadMirror = {
    id: 'h',
    label: 'H',
    kind: 'repository',
    site: 'https://host.example',
    owner: 'we',
    repo: 'notes',
  }
  // Passes the mirror through findMirror first, because buildMirrorDownloadUrl does not itself
  // check whether a repository carries the file.
  const link = (name: string, mirror?: DownloadMirror) =>
    buildMirrorDownloadUrl(address, name, '1.2', findMirror(name, mirror))
  expect(link('a b.apk')).toBe(address)
  expect(link('a b.rpm', proxy)).toBe(`https://proxy.example/${address}`)
  // The tag 1.2 gains its "v" and the space becomes %20, whereas the proxy case above keeps the
  // original address unencoded.
  expect(link('a b.apk', host)).toBe('https://host.example/we/notes/releases/download/v1.2/a%20b.apk')
  expect(link('a b.rpm', host)).toBe(address)
})
