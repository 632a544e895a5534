import { api } from '@/api'
import type { PackageImportOptions, PackageImportPreview, PackageImportStrategy } from '@/api/routes/packageImports'
import { getCurrentWorkspace, PERSONAL_WORKSPACE } from '@/api/session'
import { inlineText } from '@/i18n/inlineTexts'
import {
  enqueuePackageReview,
  notifyImportCompleted,
  type PermissionMappingAnswer,
  requestPermissionMapping,
} from './requests'

interface Verdict extends PermissionMappingAnswer {
  strategy: PackageImportStrategy
  workspaceId: string | undefined
}

/** What was decided about a file, for one import of that very pick. */
const verdicts = new WeakMap<File, Verdict>()

/** Did the review say yes? */
export function packageVerdict(file: File): boolean {
  return verdicts.has(file)
}

export async function postPackageImport(file: File, options: PackageImportOptions): Promise<PackageImportPreview> {
  const answer = await api.packageImports.send(file, options)
  if (!options.dryRun) notifyImportCompleted(String(answer.importBatch?.id ?? ''))
  return answer
}

/**
 * Shows what a package would bring into the current workspace, and how, and asks whom its members are here. The answer is
 * the plan, whatever was decided: see `packageVerdict`.
 */
export async function reviewPackage(file: File): Promise<PackageImportPreview> {
  const current = getCurrentWorkspace()
  const workspaceId = current === PERSONAL_WORKSPACE ? undefined : current
  const plan = (strategy: PackageImportStrategy) => postPackageImport(file, { dryRun: true, strategy, workspaceId })
  verdicts.delete(file)
  const first = await plan('copy')
  if (first.success !== true) return first
  const decision = await enqueuePackageReview(first, {
    fileName: file.name,
    targetLabel: inlineText(workspaceId ? ['所选工作区', 'The chosen workspace'] : ['个人空间', 'Personal space']),
    initialStrategy: 'copy',
    loadPreview: plan,
  })
  if (decision.accepted) {
    const answer = await requestPermissionMapping(first.package?.permissions)
    verdicts.set(file, { ...answer, strategy: decision.strategy, workspaceId })
  }
  return first
}

/** As it was decided; without a decision as a copy. */
export async function importReviewedPackage(
  file: File,
  options: { workspaceId?: string; targetNotebookId?: string } = {},
): Promise<PackageImportPreview> {
  const verdict = verdicts.get(file)
  verdicts.delete(file)
  const workspaceId = options.workspaceId ?? (verdict ? verdict.workspaceId : getCurrentWorkspace())
  const { targetNotebookId } = options
  return postPackageImport(file, { strategy: 'copy', ...verdict, dryRun: false, workspaceId, targetNotebookId })
}
