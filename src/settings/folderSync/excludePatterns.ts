/* Glob patterns of files to exclude, one per line. */

const maxPatterns = 10
const maxPatternLength = 64
const anyDepth = '**/'

/**
 * Entries are trimmed and get forward slashes before the tests for emptiness, "#" and duplicates,
 * so " a\b " and "a/b" count as one. Only accepted patterns count towards the limit of ten, and a
 * value that isn't an array gives an empty list.
 */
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

/** In the shell, a leading "**\/" matches at least one folder, so such patterns are also sent without it. */
export function expandExcludePatternsForShell(patterns: readonly string[]): string[] {
  const uniquePatterns = [...new Set(patterns)].slice(0, maxPatterns)
  // Variants only use the places that the user's own patterns leave free: nine patterns leave room
  // for one variant, ten for none.
  let remaining = maxPatterns - uniquePatterns.length
  return uniquePatterns.flatMap((pattern) => {
    const withoutPrefix = pattern.startsWith(anyDepth) ? pattern.slice(anyDepth.length) : ''
    if (!withoutPrefix || uniquePatterns.includes(withoutPrefix) || remaining === 0) return pattern
    remaining -= 1
    return [pattern, withoutPrefix]
  })
}

export function matchesExcludePattern(relativePath: string, pattern: string): boolean {
  const path = normalizePath(relativePath)
  const normalized = normalizePath(pattern)
  if (!normalized) return false
  const candidates = normalized.startsWith(anyDepth) ? [normalized, normalized.slice(anyDepth.length)] : [normalized]
  return candidates.some((candidate) => {
    if (!candidate) return false
    const matcher = globToRegExp(candidate)
    // A pattern without a slash is also tried on each part of the path, so "private-*" covers
    // "private-notes/x.md". "build/" has a slash and matches from the root only.
    return matcher.test(path) || (!candidate.includes('/') && path.split('/').some((part) => matcher.test(part)))
  })
}

const normalizePath = (text: string) => text.replaceAll('\\', '/').replace(/^\/+/, '')

/** Matches whole paths, ignoring case. A trailing "/" includes everything below. */
function globToRegExp(glob: string): RegExp {
  const pattern = glob.replaceAll('\\', '/').replace(/^\.\//, '')
  // "**" must come first in the alternation, or it would be read as two single stars, which stop
  // at a slash.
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
