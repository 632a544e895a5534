import type { RichTextDocument } from '@/content/formats'
import type { TextCounts } from '@/lib/countText'
import { analyzeTiptapDoc, type DocumentAnalysis } from '../analysis/documentAnalysis'
import type { DocumentHeading } from '../saveContract'

interface Target {
  sectionId: string
  /** The heading's position in its section. */
  localPos: number
}

export type SectionOutline = ReturnType<typeof createSectionOutline>

/** Combines headings and counts of all sections. A heading's position is its index in the combined list. */
export function createSectionOutline(sections: readonly { id: string }[]) {
  const own = new Map<string, DocumentAnalysis>()
  let targets: Target[] = []
  return {
    read(sectionId: string, content: string): DocumentHeading[] {
      const analysis = analyze(content)
      if (analysis) own.set(sectionId, analysis)
      targets = []
      return sections.flatMap(({ id }) =>
        (own.get(id)?.headings ?? []).map((heading) => {
          const pos = targets.push({ sectionId: id, localPos: heading.pos }) - 1
          return { ...heading, id: `${id}:${heading.id}`, pos }
        }),
      )
    },
    count(): TextCounts {
      const total = { chars: 0, charsNoSpace: 0, words: 0 }
      for (const { stats } of own.values()) {
        total.chars += stats.chars
        total.charsNoSpace += stats.charsNoSpace
        total.words += stats.words
      }
      return total
    },
    find: (place: number): Target | undefined => targets[place],
  }
}

function analyze(content: string): DocumentAnalysis | null {
  try {
    return analyzeTiptapDoc(JSON.parse(content) as RichTextDocument)
  } catch {
    return null
  }
}
