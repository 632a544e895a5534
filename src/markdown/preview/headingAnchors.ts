/*
 * Scans a note line by line, without building a syntax tree, and gives each heading it finds a
 * level, a position and a unique id. It recognises both `#` headings and underlined ones and
 * ignores lines in fenced code. `fence` and `previous` carry what must be known from earlier
 * lines.
 */
import { stripBlockMarkers } from '@/content/blockMarkers'
import { closesFence, type Fence, openingFence } from '@/content/codeRanges'

interface HeadingAnchor {
  id: string
  level: number
  /** Position of the first line of the heading. */
  pos: number
}

/** All headings with unique ids, so that links and the outline can reach headings that aren't rendered yet. */
export function collectHeadingAnchors(text: string): HeadingAnchor[] {
  const anchors: HeadingAnchor[] = []
  const slugCounts = new Map<string, number>()
  const usedIds = new Set<string>()
  function addAnchor(level: number, title: string, pos: number): void {
    const slug = headingSlug(title)
    let number = slugCounts.get(slug) ?? 0
    slugCounts.set(slug, number + 1)
    let id = number ? `${slug}-${number}` : slug
    // A numbered id can collide with a heading of that name: `A`, `A` and `A-1` become `a`, `a-1`
    // and `a-1-1`.
    while (usedIds.has(id)) id = `${slug}-${++number}`
    usedIds.add(id)
    anchors.push({ id, level, pos })
  }
  let fence: Fence | null = null
  let previous: { title: string; pos: number } | null = null
  for (let pos = 0; pos <= text.length; ) {
    const end = text.indexOf('\n', pos) === -1 ? text.length : text.indexOf('\n', pos)
    const line = stripBlockMarkers(text.slice(pos, end).replace(/\r$/, ''))
    const opened: Fence | null = fence ? null : openingFence(line)
    const heading = /^ {0,3}(#{1,6})(?:[ \t]+(.*))?$/.exec(line)
    const underline = /^ {0,3}(=+|-+)[ \t]*$/.exec(line)
    if (fence || opened) {
      // The closing line also ends up in this branch, so it is never taken for a heading. A fence
      // that isn't closed hides the rest of the text.
      fence = fence && closesFence(line, fence) ? null : (fence ?? opened)
      previous = null
    } else if (heading?.[1]) {
      // Closing hashes are removed only after a blank: `## C# ##` gives `C#`, and `# C#` keeps its
      // hash.
      addAnchor(heading[1].length, (heading[2] ?? '').replace(/(?:^|(?<![ \t])[ \t]+)#+[ \t]*$/, '').trim(), pos)
      previous = null
    } else {
      // The heading is the line above, so its position is used instead of that of the underline.
      if (underline && previous) addAnchor(underline[1]?.startsWith('=') ? 1 : 2, previous.title, previous.pos)
      previous = line.trim() ? { title: line.trim(), pos } : null
    }
    pos = end + 1
  }
  return anchors
}

/**
 * Links, tags and escapes are resolved while their punctuation still exists: `**Hello**,
 * [World](x)!` becomes `hello-world`. A title without letters or digits, such as `???`, becomes
 * `section`.
 */
function headingSlug(text: string): string {
  const slug = text
    .normalize('NFKC')
    .toLocaleLowerCase()
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(/<[^<>]+>/g, '')
    .replace(/\\([\\`*{}[\]()#+\-.!_>~|])/g, '$1')
    .replace(/[`*_~]/g, '')
    .replace(/[^\p{L}\p{N}\p{M}\s-]/gu, '')
    .trim()
    .replace(/[\s-]+/g, '-')
  return slug || 'section'
}
