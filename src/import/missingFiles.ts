import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { buildAttachmentIndex, collectVaultReferences, isMissing } from './obsidian/vaultLinks'
import { vaultBaseName, vaultExtension, vaultKindOf } from './obsidian/vaultPaths'
import './texts'

const maxShownNames = 6
/** A relative path with a folder. Without one, `example.com` could be a file or a website. */
const pathWithFolder = /^<?(?:\.{1,2}\/)*[^./]+\//

/** Names of the local files that a text refers to. They are missing if only the text was imported. */
export function listMissingFiles(text: string, name: string): string[] {
  const missing = collectVaultReferences(text, name, buildAttachmentIndex([]))
    .filter(isMissing)
    .filter(({ syntax, rawTarget }) => syntax !== 'markdown-link' || pathWithFolder.test(rawTarget))
    // Absolute paths are URLs of a server, perhaps this one.
    .filter(({ rawTarget }) => !/^<?\//.test(rawTarget))
    .map(({ rawTarget }) => vaultBaseName(rawTarget.replace(/[?#].*$/s, '')))
  return [...new Set(missing)].filter((file) => vaultExtension(file) && vaultKindOf(file) !== 'note')
}

export function reportMissingFiles(files: readonly string[]): void {
  if (files.length === 0) return
  const shownNames = [...files.slice(0, maxShownNames), ...(files.length > maxShownNames ? ['…'] : [])]
  toast.warning([t('importedNotes.lacking'), ...shownNames].join('\n'), 0)
}
