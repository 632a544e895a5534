import { fetchFile } from '@/api/fetchFile'
import { APP_VERSION } from '@/lib/appVersion'

export const getChangelogUrl = () => getPageFileUrl('changelog.json')

/** The URL of a file beside the page, with the version against outdated caches. */
const getPageFileUrl = (name: string) => `${import.meta.env.BASE_URL}${name}?v=${encodeURIComponent(APP_VERSION)}`

export function getAuthorStoryUrl(language: string): string {
  return getPageFileUrl(language.toLowerCase().startsWith('zh') ? 'story.zh.md' : 'story.en.md')
}

export const fetchPageFile = (url: string) => fetchFile(url, { cache: 'no-cache' })
