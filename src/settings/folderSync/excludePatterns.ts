/* Glob patterns of files to exclude, one per line. */

const maxPatterns = 10
const maxPatternLength = 64
const anyDepth = '**/'

export function normalizeExcludePatterns(value: unknown): string[] {
  const patterns: string[] = []
  for (const entry of Array.isArray(value) ? value : []) {
    if (patterns.length === maxPatterns) break
    if (typeof entry !== 'string') continue
    const pattern = entry.trim().replaceAll('\\', '/').slice(0, maxPatternLength)
    if (pattern && !pattern.startsWith('#') && !patterns.includes(pattern)) patterns.push(pattern)
  }
  return patterns
}

export const parseExcludePatternText = (text: string) => normalizeExcludePatterns(text.split(/[\r\n,]+/))

/**
 * In the shell, a leading "**\/" matches at least one folder. So each such pattern is also sent without it, up to
 * `maxPatterns` in all. The user's own patterns take precedence.
 */
export function expandExcludePatternsForShell(patterns: readonly string[]): string[] {
  const own = [...new Set(patterns)].slice(0, maxPatterns)
  let left = maxPatterns - own.length
  return own.flatMap((pattern) => {
    const rest = pattern.startsWith(anyDepth) ? pattern.slice(anyDepth.length) : ''
    if (!rest || own.includes(rest) || left === 0) return pattern
    left -= 1
    return [pattern, rest]
  })
}

export function matchesExcludePattern(relativePath: string, pattern: string): boolean {
  const path = plainPath(relativePath)
  const whole = plainPath(pattern)
  if (!whole) return false
  const candidates = whole.startsWith(anyDepth) ? [whole, whole.slice(anyDepth.length)] : [whole]
  return candidates.some((candidate) => {
    if (!candidate) return false
    const matcher = globToRegExp(candidate)
    return matcher.test(path) || (!candidate.includes('/') && path.split('/').some((part) => matcher.test(part)))
  })
}

const plainPath = (text: string) => text.replaceAll('\\', '/').replace(/^\/+/, '')

/** Matches whole paths, ignoring case. A trailing "/" includes everything below. */
function globToRegExp(glob: string): RegExp {
  const pattern = glob.replaceAll('\\', '/').replace(/^\.\//, '')
  const source = pattern.replace(/\*\*|[\s\S]/g, (part) => {
    if (part === '**') return '[\\s\\S]*'
    if (part === '*') return '[^/]*'
    return part === '?' ? '[^/]' : part.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')
  })
  return new RegExp(`^${source}${pattern.endsWith('/') ? '[\\s\\S]*' : ''}$`, 'i')
}

export function matchesAnyExcludePattern(relativePath: string, patterns: readonly string[]): boolean {
  return patterns.some((pattern) => matchesExcludePattern(relativePath, pattern))
}
