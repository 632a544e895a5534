/*
 * Loads the members of a node together with the current user and an invitation link, and provides
 * the actions that add, change and remove members. An action first checks that no other change is
 * pending and that it doesn't concern the user's own role. It then sends its request through
 * `run`, which reports failures and returns whether it worked. Only after success does it call
 * `onChanged`; after a failure it loads the list again.
 */
import { useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import type { NotebookShareLink } from '@/api/routes/sharing'
import type { NodeMember, NodeRole } from '@/api/routes/tree'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { useLoad } from '@/lib/useLoad'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import { describeLinkReplacement, findInvitation, notifyNewInvitation } from './newInvitation'
import { memberName } from './nodeRoles'
import './texts'

export type PermissionChange =
  'permission-updated' | 'permission-role-updated' | 'permission-inheritance-restored' | 'permission-member-removed'

interface MembersState {
  members: readonly NodeMember[]
  /** Users without a role here keep the one from the parent. */
  inherits: boolean
  /**
   * Null until the first load succeeds. Until then `checkMayChange` refuses every change, as it
   * can't tell whose role it is.
   */
  me: User | null
  invitation: NotebookShareLink | null
}

const initialState: MembersState = { members: [], inherits: false, me: null, invitation: null }

/** The members with a role directly on a node. Saves one change at a time. */
export function useNodeMembers(nodeId: string, onChanged: (reason: PermissionChange) => void) {
  const [{ members, inherits, me, invitation }, setLoaded] = useState(initialState)
  const [isLoading, setLoading] = useState(true)
  /** "add", or the id of the member that is being changed. */
  const [pendingChange, setPendingChange] = useState<string | null>(null)

  const load = useLoad(
    async (isLatest) => {
      setLoading(true)
      try {
        // If one of the three requests fails, none of the results is used and the previous state
        // stays.
        const [{ direct, inheritsFromParent }, me, invitation] = await Promise.all([
          knowledgeTreeApi.getPermissions(nodeId),
          api.getMe(),
          findInvitation(nodeId),
        ])
        // A load that was overtaken, for instance because `nodeId` changed, must not overwrite the
        // newer one's result.
        if (isLatest()) setLoaded({ members: direct, inherits: inheritsFromParent, me, invitation })
      } catch (error) {
        if (isLatest()) toast.error(messageOf(error, t('nodeMembers.loadFailed')))
      }
      // An overtaken load leaves the flag on, since the newer load is still running and will clear
      // it.
      if (isLatest()) setLoading(false)
    },
    [nodeId],
  )

  // Works on the state at the time of the update, so it doesn't undo what was set while a request
  // was running.
  const setMembers = (change: (members: readonly NodeMember[]) => readonly NodeMember[]) =>
    setLoaded((before) => ({ ...before, members: change(before.members) }))

  /** Returns false and shows a warning for the user's own role, which they can't change. */
  const checkMayChange = (userId: string): boolean => {
    if (me && me.id !== userId) return true
    toast.warning(t(me ? 'nodeMembers.notOneself' : 'nodeMembers.accountUnknown'))
    return false
  }

  // Turns a failed request into false and a message. Callers must check the result before they
  // update the list or report success.
  const run = async (change: string, work: () => Promise<unknown>, failureKey: 'updateFailed' | 'removeFailed') => {
    setPendingChange(change)
    try {
      await work()
      // Not awaited, so the change counts as finished without waiting for the invitation.
      void refreshInvitation()
      return true
    } catch (error) {
      toast.error(messageOf(error, t(`nodeMembers.${failureKey}`)))
      return false
    } finally {
      // Runs after success and failure alike; otherwise a failed request would block all further
      // changes.
      setPendingChange(null)
    }
  }

  const refreshInvitation = async () => {
    // Without a known invitation there is nothing to compare, so no request is made.
    const current = invitation && (await findInvitation(nodeId))
    notifyNewInvitation(invitation, current)
    if (current) setLoaded((before) => ({ ...before, invitation: current }))
  }

  const add = async (userId: string, role: NodeRole): Promise<boolean> => {
    if (pendingChange || !checkMayChange(userId)) return false
    // Checks only the loaded list, which may be out of date.
    if (members.some((member) => member.userId === userId)) {
      toast.warning(t('nodeMembers.alreadyMember'))
      return false
    }
    // The last argument is the role the member had so far: null here, while `changeRole` and
    // `remove` pass the one from the list.
    const send = () => knowledgeTreeApi.setPermission(nodeId, userId, role, null)
    const isAdded = await run('add', send, 'updateFailed')
    // Another user may have added them meanwhile.
    void load()
    // The reload above is needed after success, too: only an id and a role are known here, not the
    // full member that the list needs.
    if (!isAdded) return false
    onChanged('permission-updated')
    toast.success(t('nodeMembers.added'))
    return true
  }

  const changeRole = async ({ userId, rolePreset }: NodeMember, role: NodeRole) => {
    // Choosing the present role again ends here without a warning or a request.
    if (role === rolePreset || pendingChange || !checkMayChange(userId)) return
    const send = () => knowledgeTreeApi.setPermission(nodeId, userId, role, rolePreset)
    if (!(await run(userId, send, 'updateFailed'))) {
      // Another user may have removed them, or changed their role.
      void load()
      return
    }
    // Replaces only this member's role, so no reload is needed.
    setMembers((before) => before.map((one) => (one.userId === userId ? { ...one, rolePreset: role } : one)))
    onChanged('permission-role-updated')
    toast.success(t('nodeMembers.roleChanged'))
  }

  const remove = async (member: NodeMember) => {
    const { userId, rolePreset } = member
    if (pendingChange || !checkMayChange(userId)) return
    // If roles are inherited, clearing the direct one gives the user the parent's role back. The
    // dialog then speaks of restoring, and isn't marked as dangerous.
    const isConfirmed = await showConfirmDialog({
      title: t(inherits ? 'nodeMembers.restoreTitle' : 'nodeMembers.removeTitle'),
      description:
        t(inherits ? 'nodeMembers.restoreText' : 'nodeMembers.removeText', { name: memberName(member) }) +
        describeLinkReplacement(invitation),
      confirmText: t(inherits ? 'nodeMembers.restore' : 'nodeMembers.remove'),
      danger: !inherits,
    })
    if (!isConfirmed) return
    // Passes the role shown when the removal was requested. On failure the list may be out of
    // date, so it is loaded again.
    if (!(await run(userId, () => knowledgeTreeApi.clearPermission(nodeId, userId, rolePreset), 'removeFailed'))) {
      void load()
      return
    }
    setMembers((before) => before.filter((one) => one.userId !== userId))
    // The reason tells apart a user who falls back to the parent's role and one who was removed.
    onChanged(inherits ? 'permission-inheritance-restored' : 'permission-member-removed')
    toast.success(t(inherits ? 'nodeMembers.restored' : 'nodeMembers.removed'))
  }

  return { members, inherits, me, isLoading, pendingChange, load, add, changeRole, remove }
}
