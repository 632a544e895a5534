/*
 * Reads the parts of a `.docx` archive as bytes, XML or relationships, each reader building on the
 * one before. A missing part therefore gives undefined or an empty map, while malformed XML
 * throws.
 */
import { openDocxArchive } from './docxArchive'

export interface DocxRelationship {
  id: string
  target: string
  /** The target is outside of the file. */
  external: boolean
}

export type OpcPackage = ReturnType<typeof openPackage>

/** Opens a `.docx` file. Throws if it isn't an archive or exceeds a limit. */
export function openPackage(bytes: Uint8Array) {
  const { entries } = openDocxArchive(bytes)

  function getBinary(path: string): Uint8Array | undefined {
    return entries.get(normalize(path))?.read()
  }

  function getXml(path: string): Element | undefined {
    const part = getBinary(path)
    if (!part) return undefined
    const parsed = new DOMParser().parseFromString(new TextDecoder().decode(part), 'application/xml')
    // `DOMParser` doesn't throw on malformed XML but returns a document with this element.
    const failure = parsed.querySelector('parsererror')
    if (failure) throw new Error(`OPC: XML parse error in ${path}: ${failure.textContent ?? ''}`)
    return parsed.documentElement
  }

  function getRels(path: string): Map<string, DocxRelationship> {
    const root = getXml(relsPathOf(path))
    const rels = new Map<string, DocxRelationship>()
    for (const element of root?.getElementsByTagNameNS('*', 'Relationship') ?? []) {
      const id = element.getAttribute('Id')
      if (!id) continue
      const target = element.getAttribute('Target') ?? ''
      rels.set(id, { id, target, external: element.getAttribute('TargetMode') === 'External' })
    }
    return rels
  }

  return { getBinary, getXml, getRels }
}

/**
 * Resolves a relationship's target against the folder of its source part: `word` and
 * `../media/a.png` give `media/a.png`. A leading slash means the package root, and `..` above the
 * root has no effect.
 */
export function targetPath(folder: string, target: string): string {
  if (target.startsWith('/')) return normalize(target)
  const path: string[] = []
  for (const segment of [...folder.split('/'), ...target.split('/')]) {
    if (segment === '..') path.pop()
    else if (segment && segment !== '.') path.push(segment)
  }
  return path.join('/')
}

const normalize = (path: string) => path.replace(/^\/+/, '')

/**
 * `word/document.xml` has its relationships in `word/_rels/document.xml.rels`. An empty path gives
 * `_rels/.rels`, those of the package itself.
 */
function relsPathOf(path: string): string {
  const parts = normalize(path).split('/')
  const name = parts.pop()
  return [...parts, '_rels', `${name}.rels`].join('/')
}
