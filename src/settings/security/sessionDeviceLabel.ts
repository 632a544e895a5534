/*
 * Makes a short label such as 'Edge · Windows' from a user agent by searching two ordered lists of
 * patterns. Names that aren't found are left out, and without any name the label is the start of
 * the user agent.
 */
import { t } from '@/i18n'
import './texts'

type Patterns = readonly (readonly [mark: RegExp, name: string])[]

/** The first match counts, since user agents also contain the names of older browsers. */
const browsers: Patterns = [
  [/Edg\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/Chrome\//, 'Chrome'],
  [/Firefox\//, 'Firefox'],
  [/Safari\//, 'Safari'],
]

/**
 * The order matters: iPhones also say 'like Mac OS X', and Android also says 'Linux'.
 */
const operatingSystems: Patterns = [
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

/**
 * Gives undefined without a match, which `filter(Boolean)` removes.
 */
const findName = (patterns: Patterns, userAgent: string) => patterns.find(([pattern]) => pattern.test(userAgent))?.[1]
