import { t } from '@/i18n'
import './texts'

type UserAgentPatterns = readonly (readonly [mark: RegExp, name: string])[]

/** The first match counts, since user agents also contain the names of older browsers. */
const browsers: UserAgentPatterns = [
  [/Edg\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/Chrome\//, 'Chrome'],
  [/Firefox\//, 'Firefox'],
  [/Safari\//, 'Safari'],
]

const operatingSystems: UserAgentPatterns = [
  [/Windows/, 'Windows'],
  [/iPhone|iPad/, 'iOS'],
  [/Mac OS/, 'macOS'],
  [/Android/, 'Android'],
  [/Linux/, 'Linux'],
]

const desktopSystems = operatingSystems.filter(([, name]) => ['Windows', 'macOS', 'Linux'].includes(name))

export function sessionDeviceLabel(userAgent: string | null | undefined): string {
  if (!userAgent) return t('securitySettings.sessions.unknownUa')
  const parts = /sorna.*desktop/is.test(userAgent)
    ? ['Sorna Note', findName(desktopSystems, userAgent)]
    : [findName(browsers, userAgent), findName(operatingSystems, userAgent)]
  return parts.filter(Boolean).join(' · ') || userAgent.slice(0, 60)
}

const findName = (patterns: UserAgentPatterns, userAgent: string) =>
  patterns.find(([pattern]) => pattern.test(userAgent))?.[1]
