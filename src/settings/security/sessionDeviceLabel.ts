import { t } from '@/i18n'
import './texts'

type Marks = readonly (readonly [mark: RegExp, name: string])[]

/** The first match counts, since user agents also contain the names of older browsers. */
const browsers: Marks = [
  [/Edg\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/Chrome\//, 'Chrome'],
  [/Firefox\//, 'Firefox'],
  [/Safari\//, 'Safari'],
]

const systems: Marks = [
  [/Windows/, 'Windows'],
  [/iPhone|iPad/, 'iOS'],
  [/Mac OS/, 'macOS'],
  [/Android/, 'Android'],
  [/Linux/, 'Linux'],
]

const computers = systems.filter(([, name]) => ['Windows', 'macOS', 'Linux'].includes(name))

export function sessionDeviceLabel(userAgent: string | null | undefined): string {
  if (!userAgent) return t('securitySettings.sessions.unknownUa')
  const parts = /sorna.*desktop/is.test(userAgent)
    ? ['Sorna Note', firstOf(computers, userAgent)]
    : [firstOf(browsers, userAgent), firstOf(systems, userAgent)]
  return parts.filter(Boolean).join(' · ') || userAgent.slice(0, 60)
}

const firstOf = (marks: Marks, userAgent: string) => marks.find(([mark]) => mark.test(userAgent))?.[1]
