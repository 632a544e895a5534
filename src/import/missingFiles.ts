import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { buildAttachmentIndex, collectVaultReferences, leadsNowhere } from './obsidian/vaultLinks'
import { vaultBaseName, vaultExtension, vaultKindOf } from './obsidian/vaultPaths'
import './texts'

const maxNamed = 6
/** A link into a folder beside the text; others may be addresses of sites. */
const intoFolder = /^<?(?:\.{1,2}\/)*[^./]+\//

/** Pictures and files that a text shows, and that lay beside it where it comes from: a single file brings none of them. */
export function listMissingFiles(text: string, name: string): string[] {
  const lacking = collectVaultReferences(text, name, buildAttachmentIndex([]))
    .filter(leadsNowhere)
    .filter(({ syntax, rawTarget }) => syntax !== 'markdown-link' || intoFolder.test(rawTarget))
    // What begins with a slash lies on a server, perhaps this one.
    .filter(({ rawTarget }) => !/^<?\//.test(rawTarget))
    .map(({ rawTarget }) => vaultBaseName(rawTarget.replace(/[?#].*$/s, '')))
  return [...new Set(lacking)].filter((file) => vaultExtension(file) && vaultKindOf(file) !== 'note')
}

export function reportMissingFiles(files: readonly string[]): void {
  if (files.length === 0) return
  const named = [...files.slice(0, maxNamed), ...(files.length > maxNamed ? ['…'] : [])]
  toast.warning([t('importedNotes.lacking'), ...named].join('\n'), 0)
}
