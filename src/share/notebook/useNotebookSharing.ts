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
import { latest } from '@/lib/latest'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { buildPublicLink } from '@/shell/site/publicOrigin'
import { describeLinkReplacement, inviteLinkOf, notifyNewInvitation } from '@/tree/newInvitation'
import { isFlagSet, memberDisplayName, type SharedFolder, scopeOf } from './records'
import './texts'

interface Loaded {
  me: User | null
  members: NotebookMember[]
  admitted: AdmittedUser[]
  invitation: NotebookShareLink | null
  publication: NotebookPublication | null
  rules: NotebookPermissionOverride[]
  inheritsFromParent: boolean
}

interface Change {
  /** Message for errors without one. */
  failed: string
  done?: string
  /** Long actions never run at the same time: a second one is ignored. */
  isLong?: boolean
}

export type NotebookRole = 'viewer' | 'editor'
export type NotebookSharing = ReturnType<typeof useNotebookSharing>

const nothing: Loaded = {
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
  const [loaded, setLoaded] = useState(nothing)
  const [isLoading, setLoading] = useState(true)
  const [isBusy, setBusy] = useState(false)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [ask] = useState(latest)
  const { me, members, invitation, publication } = loaded
  const { id } = notebook

  const load = useCallback(async () => {
    const isLatest = ask()
    const [me, { members, admitted }, invitation, publication, { direct: rules, inheritsFromParent }] =
      await Promise.all([
        api.getMe(),
        notebookPermissionApi.getSummary(id),
        api.getNotebookShareLink(id),
        publicationApi.getPublication(id),
        publicationApi.getPermissionOverrides(id),
      ])
    if (isLatest()) setLoaded({ me, members, admitted, invitation, publication, rules, inheritsFromParent })
    return invitation
  }, [ask, id])

  useEffect(() => {
    let isCurrent = true
    setLoading(true)
    load()
      .catch((error) => isCurrent && toast.error(messageOf(error, t('notebookSharing.loadFailed'))))
      .finally(() => isCurrent && setLoading(false))
    return () => {
      isCurrent = false
      ask()
    }
  }, [load, ask])

  /** Users may join by the link while the dialog is open. Errors are ignored: the old list stays. */
  const refresh = useCallback(() => void load().catch(() => {}), [load])
  useEffect(() => {
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [refresh])

  /** Runs `work`, then reloads, also after an error, since part of it may be done. Returns whether it succeeded. */
  const change = async (work: () => Promise<unknown>, { failed, done, isLong = false }: Change): Promise<boolean> => {
    if (isLong && isBusy) return false
    if (isLong) setBusy(true)
    try {
      await work()
      if (done) toast.success(done)
      notifyNewInvitation(invitation, await load())
      return true
    } catch (error) {
      toast.error(messageOf(error, failed))
      notifyNewInvitation(invitation, await load().catch(() => null)) // the first error was reported
      return false
    } finally {
      setSelected(new Set())
      if (isLong) setBusy(false)
    }
  }

  /** Shows the new value at once, and reverts it if the request fails. */
  const choose = async (show: (isChosen: boolean) => void, send: () => Promise<unknown>) => {
    show(true)
    try {
      await send()
    } catch (error) {
      show(false)
      throw error
    }
  }

  const showRole = (userId: string, role: NotebookMember['role']) =>
    setLoaded((before) => ({
      ...before,
      members: before.members.map((one) => (one.userId === userId ? { ...one, role } : one)),
    }))

  const showPermission = (userId: string, permission: OverridePermission) =>
    setLoaded((before) => ({
      ...before,
      rules: before.rules.map((one) => (one.userId === userId ? { ...one, permission } : one)),
    }))

  const others = members.filter(({ role }) => role !== 'owner')
  const owner = members.find(({ role }) => role === 'owner')
  const chosen = others.filter(({ userId }) => selected.has(userId))

  const inviteUrl = invitation ? inviteLinkOf(invitation) : ''
  const publicUrl =
    publication && isFlagSet(publication.isActive) ? buildPublicLink(`/public/${publication.token}`) : ''

  const copy = async (link: string) => {
    if (!link) toast.warning(t('notebookSharing.noLink'))
    else if (await copyTextToClipboard(link)) toast.success(t('notebookSharing.copied'))
    else toast.error(t('notebookSharing.copyFailed'))
  }

  return {
    ...loaded,
    owner,
    others,
    isLoading,
    isBusy,
    setBusy,
    load,
    refresh,
    copy,
    inviteUrl,
    publicUrl,
    scope: scopeOf(invitation, publication),
    mayTransfer: notebook.workspaceId === null && owner?.userId === me?.id && others.length > 0,
    selected,
    setSelected,
    setInvitation: (next: NotebookShareLink | null) => setLoaded((before) => ({ ...before, invitation: next })),
    setPublication: (next: NotebookPublication | null) => setLoaded((before) => ({ ...before, publication: next })),

    addMember: (userId: string, role: NotebookRole) =>
      change(() => api.addNotebookMember(id, { userId, role }), {
        done: t('notebookSharing.added'),
        failed: t('notebookSharing.addFailed'),
        isLong: true,
      }),

    changeRole: ({ userId, role: before }: NotebookMember, role: NotebookRole) => {
      const send = () => api.updateNotebookMember(id, userId, { role }, { role: before })
      return change(() => choose((isChosen) => showRole(userId, isChosen ? role : before), send), {
        done: t('notebookSharing.roleChanged'),
        failed: t('notebookSharing.roleFailed'),
      })
    },

    removeMember: async (member: NotebookMember) => {
      const title = t('notebookSharing.removeTitle', { name: memberDisplayName(member) })
      const description = t('notebookSharing.removeText') + describeLinkReplacement(invitation)
      if (!(await showConfirmDialog({ title, description, danger: true }))) return
      await change(() => api.removeNotebookMember(id, member), {
        done: t('notebookSharing.removed'),
        failed: t('notebookSharing.removeFailed'),
      })
    },

    changeSelected: async (role: NotebookRole) => {
      if (chosen.length === 0) return
      const send = ({ userId, role: before }: NotebookMember) =>
        api.updateNotebookMember(id, userId, { role }, { role: before })
      await change(() => all(chosen, send), {
        done: t('notebookSharing.manyChanged', { n: chosen.length }),
        failed: t('notebookSharing.manyFailed'),
        isLong: true,
      })
    },

    removeSelected: async () => {
      if (chosen.length === 0) return
      const title = t('notebookSharing.removeManyTitle', { n: chosen.length })
      const description = t('notebookSharing.removeManyText') + describeLinkReplacement(invitation)
      if (!(await showConfirmDialog({ title, description, danger: true }))) return
      await change(() => all(chosen, (member) => api.removeNotebookMember(id, member)), {
        done: t('notebookSharing.manyRemoved'),
        failed: t('notebookSharing.removeManyFailed'),
        isLong: true,
      })
    },

    /** Returns true if the notebook has a new owner. Close the dialog then: the user may have lost access to it. */
    transfer: async (member: NotebookMember): Promise<boolean> => {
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
      change(
        () => {
          const rule = { permission, allowDownload, allowReshare, isNew: true } as const
          return publicationApi.setPermissionOverride(id, userId, rule, 'one value')
        },
        {
          done: t('notebookSharing.ruleAdded'),
          failed: t('notebookSharing.ruleFailed'),
          isLong: true,
        },
      ),

    changeRule: ({ userId, ...rule }: NotebookPermissionOverride, permission: OverridePermission) => {
      const [allowDownload, allowReshare] = [isFlagSet(rule.allowDownload), isFlagSet(rule.allowReshare)]
      const shown = { permission: rule.permission, allowDownload, allowReshare }
      const send = () => publicationApi.setPermissionOverride(id, userId, { ...shown, permission }, shown)
      return change(
        () => choose((isChosen) => showPermission(userId, isChosen ? permission : shown.permission), send),
        {
          failed: t('notebookSharing.roleFailed'),
        },
      )
    },

    deleteRule: (rule: NotebookPermissionOverride) =>
      change(() => publicationApi.removePermissionOverride(id, rule), {
        failed: t('notebookSharing.ruleNotDeleted'),
      }),
  }
}

/** Waits for all, then throws the first error. */
async function all<T>(items: readonly T[], work: (item: T) => Promise<unknown>): Promise<void> {
  const results = await Promise.allSettled(items.map(work))
  const failed = results.find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
}
