import { openDocxArchive } from './docxArchive'

export interface DocxRelationship {
  id: string
  target: string
  /** It leads out of the file. */
  external: boolean
}

export type OpcPackage = ReturnType<typeof openPackage>

/**
 * A `.docx` file: parts in an archive, tied together by relationships. Throws for what is no archive, and for what
 * breaks a limit.
 */
export function openPackage(bytes: Uint8Array) {
  const { entries } = openDocxArchive(bytes)

  function getBinary(path: string): Uint8Array | undefined {
    return entries.get(normalize(path))?.read()
  }

  /** The root of a part. */
  function getXml(path: string): Element | undefined {
    const part = getBinary(path)
    if (!part) return undefined
    const parsed = new DOMParser().parseFromString(new TextDecoder().decode(part), 'application/xml')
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

/** Where a relationship of a part leads, inside the package. */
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

function relsPathOf(path: string): string {
  const parts = normalize(path).split('/')
  const name = parts.pop()
  return [...parts, '_rels', `${name}.rels`].join('/')
}
