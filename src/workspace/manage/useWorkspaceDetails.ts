/*
 * Loads a workspace with its members and, for managers, its invites and features, and loads again
 * when a realtime message names that workspace. Loads can overlap, so a load may write its result,
 * error or loading state only while it is the latest. setFeatures and showRole change the loaded
 * copy without a request, and a later load replaces what they set.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type {
  Workspace,
  WorkspaceFeatures,
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceRole,
} from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { managesWorkspace } from '../roles'

interface WorkspaceDetails {
  workspace: Workspace
  members: WorkspaceMember[]
  /** null: not allowed, or failed to load. */
  invites: WorkspaceInvite[] | null
  /**
   * null for the same reasons as invites.
   */
  features: WorkspaceFeatures | null
}

/**
 * load depends on failureText, so a changed text, as after a switch of language, loads again. An
 * equal string does not.
 */
export function useWorkspaceDetails(workspaceId: string, failureText: string) {
  const [details, setDetails] = useState<WorkspaceDetails | null>(null)
  const [isLoading, setLoading] = useState(true)
  // Passed as an initializer, so it runs once and the loads of one component share a tracker.
  const [beginRequest] = useState(trackLatestRequest)

  const load = useCallback(async () => {
    const isLatest = beginRequest()
    setLoading(true)
    try {
      const [workspace, members] = await Promise.all([
        api.getWorkspace(workspaceId),
        api.getWorkspaceMembers(workspaceId),
      ])
      // Needs the role from the first answer, hence a second round. Each catch turns a failure
      // into null, so missing invites hide neither the features nor the members.
      const [invites, features] = managesWorkspace(workspace.role)
        ? await Promise.all([
            api.getWorkspaceInvites(workspaceId).catch(() => null),
            api.getWorkspaceFeatures(workspaceId).catch(() => null),
          ])
        : [null, null]
      if (isLatest()) setDetails({ workspace, members, invites, features })
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, failureText))
    }
    // An outdated load leaves the flag alone, as the newer one is still running.
    if (isLatest()) setLoading(false)
  }, [beginRequest, workspaceId, failureText])

  useEffect(() => {
    void load()
    // Members or the user's own role have changed.
    const stop = realtimeClient.on('workspace:updated', (change) => {
      if (change.workspaceId === workspaceId) void load()
    })
    // Begins a request without sending one, so that a load still under way is outdated and its
    // late answer is dropped.
    return () => {
      stop()
      beginRequest()
    }
  }, [beginRequest, load, workspaceId])

  // Leaves the state as it is while details or features is null, since change needs a loaded set.
  const setFeatures = (change: (features: WorkspaceFeatures) => WorkspaceFeatures) =>
    setDetails((before) => before && { ...before, features: before.features && change(before.features) })

  const showRole = (userId: string, role: WorkspaceRole) =>
    setDetails(
      (before) =>
        before && { ...before, members: before.members.map((one) => (one.userId === userId ? { ...one, role } : one)) },
    )

  return { details, isLoading, load, setFeatures, showRole }
}
