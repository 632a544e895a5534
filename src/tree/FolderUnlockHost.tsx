/*
 * Listens for unlock requests and keeps the latest one as state while its dialog is open.
 */
import { useEffect, useState } from 'react'
import { setFolderUnlockToken } from '@/api/folderUnlock'
import { on, type SornaEvents } from '@/lib/events'
import { lazyDialog } from '@/ui/lazyComponent'

const FolderPasswordDialog = lazyDialog(async () => (await import('./FolderPasswordDialog')).FolderPasswordDialog)

/** Shows the password dialog when a feature outside the tree requests it by an event. */
export function FolderUnlockHost() {
  const [folder, setFolder] = useState<SornaEvents['sorna:unlock-folder'] | null>(null)
  // An event without a request is ignored, so it can't close an open dialog.
  useEffect(() => on('sorna:unlock-folder', (request) => request && setFolder(request)), [])
  return (
    folder && (
      <FolderPasswordDialog
        node={{ id: `notebook:${folder.id}`, title: folder.name, isPasswordProtected: 1 }}
        mode="unlock"
        onClose={() => setFolder(null)}
        onUnlocked={(id, token) => {
          // The token is stored first, because the requester's callback may load the folder's
          // content right away.
          setFolderUnlockToken(id, token)
          folder.onUnlocked()
        }}
        onChanged={() => {}}
      />
    )
  )
}
