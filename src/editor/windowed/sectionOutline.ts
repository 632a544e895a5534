import type { RichTextDocument } from '@/content/formats'
import type { NoteSection } from '@/content/sections'
import { analyzeTiptapDoc } from '../analysis/documentAnalysis'
import type { DocumentHeading } from '../saveContract'

interface Target {
  sectionId: string
  /** The heading's position in its section. */
  localPos: number
}

/** The headings of all sections as those of one note. Each goes by its place in that list. */
export class SectionOutline {
  private readonly own = new Map<string, DocumentHeading[]>()
  private targets: Target[] = []

  constructor(private readonly sections: readonly NoteSection[]) {}

  read(sectionId: string, content: string): DocumentHeading[] {
    this.own.set(sectionId, headingsOf(content))
    this.targets = []
    return this.sections.flatMap(({ id }) =>
      (this.own.get(id) ?? []).map((heading) => {
        const pos = this.targets.push({ sectionId: id, localPos: heading.pos }) - 1
        return { ...heading, id: `${id}:${heading.id}`, pos }
      }),
    )
  }

  find(place: number): Target | undefined {
    return this.targets[place]
  }
}

function headingsOf(content: string): DocumentHeading[] {
  try {
    return analyzeTiptapDoc(JSON.parse(content) as RichTextDocument).headings
  } catch {
    return []
  }
}
