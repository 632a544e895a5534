/*
 * Holds form copies of a notebook's invitation and publication, the guests' comments, and the
 * actions that change them. When a record from `NotebookSharing` changes, an effect rewrites the
 * whole matching form from it. Saving goes the other way: form text is checked, turned into a
 * request, and the reply is stored as the new record, which refills the form. Requests that change
 * something pass through `run`, which reports the outcome and keeps long actions apart. Comments
 * are fetched only when `refreshComments` is called, directly or after a moderation.
 */
import { useEffect, useState } from 'react'
import { api } from '@/api'
import {
  type ManagedPublicationComment,
  type NotebookPublication,
  type PublicationMode,
  type PublicationPermission,
  publicationApi,
} from '@/api/routes/publication'
import type { NotebookShareLink, NotebookShareLinkChange } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { fromShareLinkExpiryInput, toShareLinkExpiryInput } from '../links/records'
import { isFlagSet } from './records'
import type { NotebookRole, NotebookSharing } from './useNotebookSharing'
import './texts'

interface InviteForm {
  role: NotebookRole
  /** Empty: as many as come. */
  most: string
  /** Local date and time. */
  expiry: string
}

interface PublicForm {
  accessMode: PublicationMode
  permission: PublicationPermission
  /**
   * Holds only what the user has typed; loading a record empties it.
   */
  secret: string
  expiry: string
  allowDownload: boolean
  allowComment: boolean
  allowEdit: boolean
  allowReshare: boolean
}

export type SharingScope = ReturnType<typeof useSharingScope>

const firstInvite: InviteForm = { role: 'viewer', most: '', expiry: '' }
const firstPublic: PublicForm = {
  accessMode: 'link',
  permission: 'read',
  secret: '',
  expiry: '',
  allowDownload: true,
  allowComment: false,
  allowEdit: false,
  allowReshare: false,
}

/**
 * Gives the state its type and serves as the one empty list wherever the comments are cleared.
 */
const noComments: readonly ManagedPublicationComment[] = []

/** How far a notebook is open: the invitation, the publication, and what guests said. Lives as long as the dialog. */
export function useSharingScope(
  notebookId: string,
  { invitation, publication, isBusy, setBusy, load, setInvitation, setPublication }: NotebookSharing,
) {
  const [invite, setInvite] = useState(firstInvite)
  // Form values of the publication, not a flag; whether it is active is told by `isPublic`.
  const [open, setOpen] = useState(firstPublic)
  const [comments, setComments] = useState(noComments)
  const isPublic = isFlagSet(publication?.isActive)

  useEffect(() => {
    // Replaces all fields at once. A null invitation leaves the form as it is.
    if (invitation) setInvite(inviteFormOf(invitation))
  }, [invitation])

  useEffect(() => {
    if (publication) setOpen(publicFormOf(publication))
  }, [publication])

  /** `isLong`: the dialog's long actions wait for one another. */
  const run = async (work: () => Promise<unknown>, done: string, failed: string, isLong = true) => {
    // The second long action is dropped, not queued. Short ones skip both the check and the flag,
    // so they may overlap with a long one.
    if (isLong && isBusy) return
    if (isLong) setBusy(true)
    try {
      await work()
      if (done) toast.success(done)
    } catch (error) {
      toast.error(messageOf(error, failed))
    }
    // Runs after a failure too, since the catch shows the error without rethrowing it. Otherwise
    // the flag would stay set and block later long actions.
    if (isLong) setBusy(false)
  }

  const refreshComments = async () => {
    // Without an active publication the list is emptied and no request is made.
    if (!isPublic) {
      setComments(noComments)
      return
    }
    try {
      // If this fails, the comments already shown stay.
      setComments(await publicationApi.getManagedComments(notebookId))
    } catch (error) {
      toast.error(messageOf(error, t('sharingScope.commentsFailed')))
    }
  }

  // Loads the comments again whether the work succeeded or not. `refreshComments` handles its own
  // errors, so the original one still reaches `run`.
  const judge = (work: () => Promise<unknown>) =>
    run(() => work().finally(refreshComments), '', t('sharingScope.failed'), false)

  // For changes that don't come from the form. The invitation in the reply becomes the new record,
  // and so the form is filled from it again.
  const changeInvite = (change: NotebookShareLinkChange, done: string) =>
    run(
      async () => setInvitation(await api.updateNotebookShareLink(notebookId, change, 'not yet')),
      done,
      t('sharingScope.failed'),
      false,
    )

  return {
    invite,
    open,
    isPublic,
    isBusy,
    comments,
    refreshComments,
    // Merges into the latest state rather than the rendered one, so two calls in the same event
    // both take effect.
    writeInvite: (fields: Partial<InviteForm>) => setInvite((before) => ({ ...before, ...fields })),
    writeOpen: (fields: Partial<PublicForm>) => setOpen((before) => ({ ...before, ...fields })),

    closeAll: async () => {
      if (
        !(await showConfirmDialog({
          title: t('sharingScope.privateQuestion'),
          description: t('sharingScope.privateWarning'),
        }))
      ) {
        return
      }
      await run(
        async () => {
          // The two steps are separate requests, so the first can succeed and the second fail. The
          // reload in `finally` then shows what is really left, and the error goes on to `run`
          // afterwards.
          try {
            if (invitation) await api.deleteNotebookShareLink(notebookId)
            if (isPublic) await publicationApi.revokePublication(notebookId)
            // Reached only when both steps have succeeded.
            setComments(noComments)
          } finally {
            await load()
          }
        },
        t('sharingScope.privateDone'),
        t('sharingScope.privateFailed'),
      )
    },

    saveInvite: async () => {
      // Blanks mean no limit and give null; ' 20 ' gives 20. '0', '1.5' and 'many' (NaN) fail the
      // check below.
      const most = invite.most.trim() ? Number(invite.most.trim()) : null
      if (most !== null && !(Number.isSafeInteger(most) && most >= 1)) {
        toast.error(t('sharingScope.badMost'))
        return
      }
      const settings = { role: invite.role, maxUses: most, expiresAt: fromShareLinkExpiryInput(invite.expiry) }
      const save = invitation ? api.updateNotebookShareLink : api.createNotebookShareLink
      const done = t(invitation ? 'sharingScope.inviteSaved' : 'sharingScope.inviteOpened')
      // On failure `setInvitation` is not called, so the form keeps what the user entered.
      await run(
        async () => setInvitation(await save(notebookId, settings, 'not yet')),
        done,
        t('sharingScope.inviteFailed'),
      )
    },

    resetJoins: () => changeInvite({ resetUses: true }, t('sharingScope.resetDone')),

    rotateInvite: async () => {
      if (
        !(await showConfirmDialog({ title: t('sharingScope.rotateTitle'), description: t('sharingScope.rotateText') }))
      ) {
        return
      }
      await changeInvite({ rotateToken: true }, t('sharingScope.rotated'))
    },

    closeInvite: async () => {
      if (
        !(await showConfirmDialog({
          title: t('sharingScope.closeTitle'),
          description: t('sharingScope.closeText'),
          danger: true,
        }))
      ) {
        return
      }
      const close = async () => {
        await api.deleteNotebookShareLink(notebookId)
        await load()
      }
      await run(close, t('sharingScope.inviteClosed'), t('sharingScope.failed'), false)
    },

    savePublication: async () => {
      // The secret and the expiry are split off because they need converting; the other fields are
      // sent as they are.
      const { secret: typed, expiry, ...settings } = open
      const secret = typed.trim()
      const needsSecret = settings.accessMode === 'code' || settings.accessMode === 'password'
      // An empty field is fine as long as the publication already has a secret, since loading does
      // not fill the field.
      if (needsSecret && !secret && !isFlagSet(publication?.hasSecret)) {
        toast.error(t('sharingScope.needsSecret'))
        return
      }
      // An empty `secret` spreads to nothing, so the request has no such key instead of an empty
      // one.
      const sent = { ...settings, expiresAt: fromShareLinkExpiryInput(expiry), ...(secret && { secret }) }
      const save = async () => setPublication(await publicationApi.savePublication(notebookId, sent, 'not yet'))
      await run(save, t('sharingScope.publicSaved'), t('sharingScope.publicFailed'))
    },

    closePublication: async () => {
      const question = {
        title: t('sharingScope.closePublicTitle'),
        description: t('sharingScope.closePublicText'),
        danger: true,
      }
      if (!(await showConfirmDialog(question))) return
      const close = async () => {
        await publicationApi.revokePublication(notebookId)
        // Cleared only once the publication is revoked; if that fails, the comments stay on
        // screen.
        setComments(noComments)
        await load()
      }
      await run(close, t('sharingScope.publicClosed'), t('sharingScope.failed'), false)
    },

    judgeComment: (id: string, change: { isHidden: boolean } | { isResolved: boolean }) =>
      judge(() => publicationApi.moderateComment(notebookId, id, change)),

    deleteComment: async (id: string) => {
      if (
        !(await showConfirmDialog({
          title: t('sharingScope.removeTitle'),
          description: t('sharingScope.removeText'),
          danger: true,
        }))
      ) {
        return
      }
      await judge(() => publicationApi.deleteManagedComment(notebookId, id))
    },
  }
}

/**
 * Roles other than 'editor' become 'viewer'. A limit of 8 becomes '8', while null and 0 both give
 * an empty field.
 */
function inviteFormOf({ role, maxUses, expiresAt }: NotebookShareLink): InviteForm {
  return {
    role: role === 'editor' ? 'editor' : 'viewer',
    most: maxUses ? String(maxUses) : '',
    expiry: toShareLinkExpiryInput(expiresAt),
  }
}

/**
 * The inverse of the conversion in `savePublication`, except for the secret, which starts empty.
 * Flags become plain booleans.
 */
function publicFormOf({ accessMode, permission, expiresAt, ...flags }: NotebookPublication): PublicForm {
  return {
    accessMode,
    permission,
    secret: '',
    expiry: toShareLinkExpiryInput(expiresAt),
    allowDownload: isFlagSet(flags.allowDownload),
    allowComment: isFlagSet(flags.allowComment),
    allowEdit: isFlagSet(flags.allowEdit),
    allowReshare: isFlagSet(flags.allowReshare),
  }
}
