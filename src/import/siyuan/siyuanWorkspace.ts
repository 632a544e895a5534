import { openPickedArchive } from '../pickedArchive'

interface SiyuanWorkspace {
  isSiyuanWorkspace: boolean
  /** Number of documents (`.sy`). */
  syFileCount: number
  /** The top folder of all documents. '' if there are several, or if it is only called `data`. */
  rootName: string
}

/** `names`: paths of all archive entries. */
export function detectSiyuanWorkspace(names: readonly string[]): SiyuanWorkspace {
  const documents = names
    .map((name) => name.replaceAll('\\', '/').replace(/^\/+/, ''))
    .filter((name) => /[^/]\.sy$/i.test(name))
  const roots = new Set(documents.map((name) => name.split('/')[0] ?? '').filter((name) => !/^(?:data)?$/i.test(name)))
  const [rootName = ''] = roots
  return {
    isSiyuanWorkspace: documents.length > 0,
    syFileCount: documents.length,
    rootName: roots.size === 1 ? rootName : '',
  }
}

export function normalizeSiyuanPackageName(filename: string, rootName: string): string {
  if (/\.sy\.zip$/i.test(filename)) return filename
  const root = rootName.trim().replace(/[\\/:*?"<>|]/g, '-')
  return `${root || filename.replace(/\.zip$/i, '').replace(/\.sy$/i, '') || 'siyuan-workspace'}.sy.zip`
}

/** Only reads the archive's directory. */
export async function scanSiyuanZip(file: Blob): Promise<SiyuanWorkspace> {
  return detectSiyuanWorkspace((await openPickedArchive(file)).map(({ path }) => path))
}
