/*
 * Plans an import with a dry run, has the plan reviewed, and sends the same file again for real
 * once it is accepted. The accepted plan supplies the permission question, whose answer travels
 * with the real import. Errors are not caught here, so a failing step rejects the promise and the
 * later ones do not run.
 */
import { api } from '@/api'
import type { PackageImportPreview, PackageImportStrategy } from '@/api/routes/packageImports'
import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import {
  enqueuePackageReview,
  notifyImportCompleted,
  type PermissionMappingAnswer,
  requestPermissionMapping,
} from './dialogs'
import '../texts'

interface PackageTarget {
  workspaceId: string
  /** Ignored by the strategy `sync`, which updates existing notes. */
  targetNotebookId?: string
}

/** Imports a package after a review. Returns undefined if the user cancels. Calls `onAccepted` before the import. */
export async function importPackage(
  file: File,
  { workspaceId, targetNotebookId }: PackageTarget,
  onAccepted?: (strategy: PackageImportStrategy, conflictCount: number) => void,
): Promise<PackageImportPreview | undefined> {
  function send(
    dryRun: boolean,
    strategy: PackageImportStrategy,
    members?: PermissionMappingAnswer,
  ): Promise<PackageImportPreview> {
    // `members` is spread first so that the fields named here win; dry runs pass none, and
    // spreading undefined adds nothing.
    return api.packageImports.send(file, {
      ...members,
      dryRun,
      strategy,
      workspaceId,
      targetNotebookId: strategy === 'sync' ? undefined : targetNotebookId,
    })
  }
  const loadPreview = (strategy: PackageImportStrategy) => send(true, strategy)
  const preview = await loadPreview('copy')
  const isPersonal = workspaceId === personalWorkspace
  const decision = await enqueuePackageReview(preview, {
    fileName: file.name,
    targetLabel: t(isPersonal ? 'packageReview.personalSpace' : 'packageReview.chosenWorkspace'),
    initialStrategy: 'copy',
    loadPreview,
  })
  if (!decision.accepted) return undefined
  const { strategy, plan } = decision
  // Uses the accepted plan, as the review may have switched strategy since the first preview.
  const members = await requestPermissionMapping(plan.package?.permissions)
  // `??` keeps a count of 0 instead of falling back to the list.
  onAccepted?.(strategy, plan.conflictCount ?? plan.conflicts?.length ?? 0)
  const answer = await send(false, strategy, members)
  notifyImportCompleted(String(answer.importBatch?.id ?? ''))
  return answer
}
