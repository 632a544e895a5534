/*
 * Loads what is known about a notebook's sharing and returns it with the actions that change it.
 * `load` fetches five resources together and stores them in one state object. Most actions pass
 * through `runAction`, which does the work, reports the outcome and loads again, so the server has
 * the last word on what is displayed. Role and permission changes also show their value in advance
 * through `showAndSend`. One busy flag is shared by the long actions, and `setBusy` is returned so
 * that callers can use it too.
 */
import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import type { User } from '@/api/records'
import {
  type AdmittedUser,
  type NotebookPermissionOverride,
  type NotebookPublication,
  notebookPermissionApi,
  type OverridePermission,
  publicationApi,
} from '@/api/routes/publication'
import type { NotebookMember, NotebookShareLink } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { buildPublicLink } from '@/shell/site/publicOrigin'
import { describeLinkReplacement, inviteLinkOf, notifyNewInvitation } from '@/tree/newInvitation'
import { isFlagSet, memberDisplayName, type SharedFolder, scopeOf } from './records'
import './texts'

interface SharingData {
  me: User | null
  /**
   * Includes the owner, who is filtered out for `collaborators`.
   */
  members: NotebookMember[]
  admitted: AdmittedUser[] // users with access who aren't members
  invitation: NotebookShareLink | null
  publication: NotebookPublication | null
  /**
   * The overrides set on this notebook itself; inherited ones are signalled by the flag below.
   */
  rules: NotebookPermissionOverride[]
  inheritsFromParent: boolean
}

interface ActionOptions {
  /** Message for errors without one. */
  errorText: string
  /**
   * If omitted, success is silent.
   */
  successText?: string
  /** Long actions never run at the same time: a second one is ignored. */
  isLong?: boolean
}

export type NotebookRole = 'viewer' | 'editor'
export type NotebookSharing = ReturnType<typeof useNotebookSharing>

/**
 * The views can read this before the first load. `me` being null is how the dialog knows that
 * nothing was loaded.
 */
const notLoaded: SharingData = {
  me: null,
  members: [],
  admitted: [],
  invitation: null,
  publication: null,
  rules: [],
  inheritsFromParent: false,
}

/** Members, roles, overrides and links of a notebook, with the actions of its managers. */
export function useNotebookSharing(notebook: SharedFolder) {
  const [data, setData] = useState(notLoaded)
  // Starts as true, so the first render shows the waiting line and not the error state.
  const [isLoading, setLoading] = useState(true)
  const [isBusy, setBusy] = useState(false)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  // Passed as an initializer, so React calls it when the component mounts and keeps the returned
  // function. A new tracker on each render would know nothing of earlier requests.
  const [beginRequest] = useState(trackLatestRequest)
  const { me, members, invitation, publication } = data
  const { id } = notebook

  // The five requests succeed or fail as one: a single rejection rejects `load` and leaves the old
  // data untouched. Callers must therefore handle the error.
  const load = useCallback(async () => {
    // Has to run before the await, so that requests are ranked by when they started.
    const isLatest = beginRequest()
    const [me, { members, admitted }, invitation, publication, { direct: rules, inheritsFromParent }] =
      await Promise.all([
        api.getMe(),
        notebookPermissionApi.getSummary(id),
        api.getNotebookShareLink(id),
        publicationApi.getPublication(id),
        publicationApi.getPermissionOverrides(id),
      ])
    // A slow answer must not overwrite the data of a request that began later, for example when a
    // focus refresh overlaps with an action.
    if (isLatest()) setData({ me, members, admitted, invitation, publication, rules, inheritsFromParent })
    // Returned even if the data was outdated and not stored, since `runAction` compares it with
    // the previous invitation.
    return invitation
  }, [beginRequest, id])

  useEffect(() => {
    let isCurrent = true
    setLoading(true)
    load()
      .catch((error) => isCurrent && toast.error(messageOf(error, t('notebookSharing.loadFailed'))))
      .finally(() => isCurrent && setLoading(false))
    // Runs when the notebook changes or the dialog closes. Beginning a new request makes the
    // pending one outdated, so its data is dropped, and `isCurrent` silences its error message and
    // keeps it from ending the new loading state.
    return () => {
      isCurrent = false
      beginRequest()
    }
  }, [load, beginRequest])

  /** Users may join by the link while the dialog is open. Errors are ignored: the old list stays. */
  const refresh = useCallback(() => void load().catch(() => {}), [load])
  // Coming back to the window, perhaps after sending the link to someone, triggers a reload.
  useEffect(() => {
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [refresh])

  /** Runs `work`, then reloads, also after an error, since part of it may be done. Returns whether it succeeded. */
  const runAction = async (
    work: () => Promise<unknown>,
    { errorText, successText, isLong = false }: ActionOptions,
  ): Promise<boolean> => {
    if (isLong && isBusy) return false
    if (isLong) setBusy(true)
    try {
      await work()
      if (successText) toast.success(successText)
      // `invitation` is the one from the render in which the action began, so it can be compared
      // with the one just loaded to tell whether the link was replaced.
      notifyNewInvitation(invitation, await load())
      return true
    } catch (error) {
      toast.error(messageOf(error, errorText))
      // Part of the work may have replaced the link before the error, so the comparison is needed
      // here too. If this reload fails as well, null is passed on.
      notifyNewInvitation(invitation, await load().catch(() => null)) // the first error was reported
      return false
    } finally {
      // Clears the selection after success and failure alike, since the members may have changed.
      setSelected(new Set())
      if (isLong) setBusy(false)
    }
  }

  /** Shows the new value at once, and reverts it if the request fails. */
  const showAndSend = async (show: (isNew: boolean) => void, send: () => Promise<unknown>) => {
    // `show(true)` displays the new value and `show(false)` the old one.
    show(true)
    try {
      await send()
    } catch (error) {
      show(false)
      // Thrown again so that `runAction` reports the error and reloads.
      throw error
    }
  }

  // Changes the local copy of one member without a request. An unknown id changes nothing.
  const showRole = (userId: string, role: NotebookMember['role']) =>
    setData((before) => ({
      ...before,
      members: before.members.map((one) => (one.userId === userId ? { ...one, role } : one)),
    }))

  const showPermission = (userId: string, permission: OverridePermission) =>
    setData((before) => ({
      ...before,
      rules: before.rules.map((one) => (one.userId === userId ? { ...one, permission } : one)),
    }))

  const collaborators = members.filter(({ role }) => role !== 'owner')
  const owner = members.find(({ role }) => role === 'owner')
  // Built from the current collaborators, so ids of people who have left drop out: with `a` and
  // `b` selected and `b` gone, just `a` remains. The owner can't be part of it.
  const selectedMembers = collaborators.filter(({ userId }) => selected.has(userId))

  const inviteUrl = invitation ? inviteLinkOf(invitation) : ''
  // Empty while the publication is inactive, even if a record with a token exists. Views use the
  // empty string as the sign that there is no public link.
  const publicUrl =
    publication && isFlagSet(publication.isActive) ? buildPublicLink(`/public/${publication.token}`) : ''

  const copy = async (link: string) => {
    if (!link) toast.warning(t('notebookSharing.noLink'))
    else if (await copyTextToClipboard(link)) toast.success(t('notebookSharing.copied'))
    else toast.error(t('notebookSharing.copyFailed'))
  }

  // `mayTransfer` needs a notebook outside any workspace, the current user as its owner and
  // someone to receive it. Before loading, both ids compared there are undefined and hence equal,
  // but the empty list of collaborators keeps the result false.
  return {
    ...data,
    owner,
    collaborators,
    isLoading,
    isBusy,
    setBusy,
    load,
    refresh,
    copy,
    inviteUrl,
    publicUrl,
    scope: scopeOf(invitation, publication),
    mayTransfer: notebook.workspaceId === null && owner?.userId === me?.id && collaborators.length > 0,
    selected,
    setSelected,
    // This setter and the next replace one part of the local data without a request, for callers
    // that already have the new record.
    setInvitation: (next: NotebookShareLink | null) => setData((before) => ({ ...before, invitation: next })),
    setPublication: (next: NotebookPublication | null) => setData((before) => ({ ...before, publication: next })),

    addMember: (userId: string, role: NotebookRole) =>
      runAction(() => api.addNotebookMember(id, { userId, role }), {
        successText: t('notebookSharing.added'),
        errorText: t('notebookSharing.addFailed'),
        isLong: true,
      }),

    changeRole: ({ userId, role: before }: NotebookMember, role: NotebookRole) => {
      // The previous role is sent along with the new one, and the same value serves to revert the
      // display.
      const send = () => api.updateNotebookMember(id, userId, { role }, { role: before })
      return runAction(() => showAndSend((isNew) => showRole(userId, isNew ? role : before), send), {
        successText: t('notebookSharing.roleChanged'),
        errorText: t('notebookSharing.roleFailed'),
      })
    },

    removeMember: async (member: NotebookMember) => {
      const title = t('notebookSharing.removeTitle', { name: memberDisplayName(member) })
      const description = t('notebookSharing.removeText') + describeLinkReplacement(invitation)
      // Cancelling returns before `runAction`, so nothing is reloaded and the selection stays.
      if (!(await showConfirmDialog({ title, description, danger: true }))) return
      await runAction(() => api.removeNotebookMember(id, member), {
        successText: t('notebookSharing.removed'),
        errorText: t('notebookSharing.removeFailed'),
      })
    },

    changeSelected: async (role: NotebookRole) => {
      // Prevents a success message about 0 members.
      if (selectedMembers.length === 0) return
      const send = ({ userId, role: before }: NotebookMember) =>
        api.updateNotebookMember(id, userId, { role }, { role: before })
      // One success message covers the whole group. If a single request fails, the error is shown
      // instead, and the reload reveals which changes were made.
      await runAction(() => runForEach(selectedMembers, send), {
        successText: t('notebookSharing.manyChanged', { n: selectedMembers.length }),
        errorText: t('notebookSharing.manyFailed'),
        isLong: true,
      })
    },

    removeSelected: async () => {
      if (selectedMembers.length === 0) return
      const title = t('notebookSharing.removeManyTitle', { n: selectedMembers.length })
      const description = t('notebookSharing.removeManyText') + describeLinkReplacement(invitation)
      if (!(await showConfirmDialog({ title, description, danger: true }))) return
      await runAction(() => runForEach(selectedMembers, (member) => api.removeNotebookMember(id, member)), {
        successText: t('notebookSharing.manyRemoved'),
        errorText: t('notebookSharing.removeManyFailed'),
        isLong: true,
      })
    },

    /** Returns true if the notebook has a new owner. Close the dialog then: the user may have lost access to it. */
    transfer: async (member: NotebookMember): Promise<boolean> => {
      // Doesn't use `runAction`, because a reload could fail once the user has lost access, and a
      // completed transfer would then look like an error. The busy check and the messages are
      // therefore repeated here.
      if (isBusy) return false
      setBusy(true)
      try {
        const { detachedFromParent } = await notebookPermissionApi.transferOwnership(id, member.userId)
        toast.success(t('notebookSharing.transferred', { name: memberDisplayName(member) }))
        if (detachedFromParent) toast.info(t('notebookSharing.detached'))
        return true
      } catch (error) {
        toast.error(messageOf(error, t('notebookSharing.transferFailed')))
        return false
      } finally {
        setBusy(false)
      }
    },

    addRule: (userId: string, permission: OverridePermission, allowDownload: boolean, allowReshare: boolean) =>
      runAction(
        () => {
          const rule = { permission, allowDownload, allowReshare, isNew: true } as const
          return publicationApi.setPermissionOverride(id, userId, rule, 'one value')
        },
        {
          successText: t('notebookSharing.ruleAdded'),
          errorText: t('notebookSharing.ruleFailed'),
          isLong: true,
        },
      ),

    changeRule: ({ userId, ...rule }: NotebookPermissionOverride, permission: OverridePermission) => {
      // The stored flags may be numbers, so they are turned into booleans before they are sent.
      const [allowDownload, allowReshare] = [isFlagSet(rule.allowDownload), isFlagSet(rule.allowReshare)]
      // The rule as it is displayed now. It is sent as the previous state and also supplies the
      // value to revert to.
      const shown = { permission: rule.permission, allowDownload, allowReshare }
      // Replaces just the permission. Changing `read` to `write` on a rule that allows downloads
      // sends `write` with `allowDownload` still true.
      const send = () => publicationApi.setPermissionOverride(id, userId, { ...shown, permission }, shown)
      return runAction(
        () => showAndSend((isNew) => showPermission(userId, isNew ? permission : shown.permission), send),
        {
          errorText: t('notebookSharing.roleFailed'),
        },
      )
    },

    deleteRule: (rule: NotebookPermissionOverride) =>
      runAction(() => publicationApi.removePermissionOverride(id, rule), {
        errorText: t('notebookSharing.ruleNotDeleted'),
      }),
  }
}

/** Waits for all, then throws the first error. */
async function runForEach<T>(items: readonly T[], work: (item: T) => Promise<unknown>): Promise<void> {
  // `Promise.all` would reject at the first failure while other requests were still running, and
  // the reload in `runAction` could then read a half-finished state.
  const results = await Promise.allSettled(items.map(work))
  // First by position in the list, not by time: if the second and third of three items fail, the
  // second one's error is thrown, even if the third failed earlier.
  const failed = results.find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
}
