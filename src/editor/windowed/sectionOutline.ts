/*
 * Holds the latest usable analysis of each section and rebuilds one heading list from them, in
 * section order, on each update. The list and `targets` grow in the same pass, which lets a
 * combined position be turned back into a section and a place inside it. Counts are added up on
 * demand from the same analyses.
 */
import type { RichTextDocument } from '@/content/formats'
import type { TextCounts } from '@/lib/countText'
import { analyzeTiptapDoc, type DocumentAnalysis } from '../analysis/documentAnalysis'
import type { DocumentHeading } from '../saveContract'

interface HeadingTarget {
  sectionId: string
  /** The heading's position in its section. */
  localPos: number
}

export type SectionOutline = ReturnType<typeof createSectionOutline>

/** Combines headings and counts of all sections. A heading's position is its index in the combined list. */
export function createSectionOutline(sections: readonly { id: string }[]) {
  const analyses = new Map<string, DocumentAnalysis>()
  let targets: HeadingTarget[] = []
  return {
    updateSection(sectionId: string, content: string): DocumentHeading[] {
      const analysis = analyze(content)
      // Content that can't be analysed leaves the section's previous headings and counts in force.
      if (analysis) analyses.set(sectionId, analysis)
      targets = []
      return sections.flatMap(({ id }) =>
        (analyses.get(id)?.headings ?? []).map((heading) => {
          // `push` returns the new length, so after two earlier headings the third gets position
          // 2.
          const pos = targets.push({ sectionId: id, localPos: heading.pos }) - 1
          return { ...heading, id: `${id}:${heading.id}`, pos }
        }),
      )
    },
    sumCounts(): TextCounts {
      const total = { chars: 0, charsNoSpace: 0, words: 0 }
      for (const { stats } of analyses.values()) {
        total.chars += stats.chars
        total.charsNoSpace += stats.charsNoSpace
        total.words += stats.words
      }
      return total
    },
    findHeading: (headingIndex: number): HeadingTarget | undefined => targets[headingIndex],
  }
}

function analyze(content: string): DocumentAnalysis | null {
  try {
    return analyzeTiptapDoc(JSON.parse(content) as RichTextDocument)
  } catch {
    return null
  }
}
