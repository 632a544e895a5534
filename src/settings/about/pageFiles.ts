import { fetchFile } from '@/api/fetchFile'
import { APP_VERSION } from '@/lib/appVersion'

export const getChangelogUrl = () => pageFile('changelog.json')

/** The URL of a file beside the page, with the version against outdated caches. */
const pageFile = (name: string) => `${import.meta.env.BASE_URL}${name}?v=${encodeURIComponent(APP_VERSION)}`

export function getAuthorStoryUrl(language: string): string {
  return pageFile(language.toLowerCase().startsWith('zh') ? 'story.zh.md' : 'story.en.md')
}

export const readPageFile = (address: string) => fetchFile(address, { cache: 'no-cache' })
