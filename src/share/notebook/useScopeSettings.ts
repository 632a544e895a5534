/*
 * Turns a notebook's invitation and publication records into two editable forms and sends the
 * edits back to the server. Records from `NotebookSharing` become form text through `inviteFormOf`
 * and `publicFormOf`, and effects merge them into the forms. A save converts both the current form
 * and its `mergeBase` into request settings, so a change travels together with the state it was
 * based on. The reply goes back through `setInvitation` or `setPublication`. Changes to sharing
 * pass through `run`, which shows the outcome and loads the records again after an error.
 */
import { useCallback, useEffect, useState } from 'react'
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
import { showTheirsOnConflict } from '@/shell/mergeableForm'
import { useMergeableForm } from '@/shell/useMergeableForm'
import { fromShareLinkExpiryInput, isShareLinkExpiryReadable, toShareLinkExpiryInput } from '../links/records'
import { isFlagSet } from './records'
import type { NotebookRole, NotebookSharing } from './useNotebookSharing'
import '../links/texts'
import './texts'

interface InviteForm {
  role: NotebookRole
  /** Maximum number of uses; '' for no limit. */
  joinLimit: string
  /** Local time, `YYYY-MM-DDTHH:mm`. */
  expiry: string
}

interface PublicForm {
  accessMode: PublicationMode
  permission: PublicationPermission
  /**
   * Write-only: `publicFormOf` fills it with '' for a loaded record, and an empty value is left
   * out of the request.
   */
  secret: string
  /** Identifies the stored secret without revealing it, to detect changes by others. */
  passwordMark: string
  expiry: string
  allowDownload: boolean
  allowComment: boolean
  allowEdit: boolean
  allowReshare: boolean
}

export type ScopeSettings = ReturnType<typeof useScopeSettings>

const initialInvite: InviteForm = { role: 'viewer', joinLimit: '', expiry: '' }
const initialPublication: PublicForm = {
  accessMode: 'link',
  permission: 'read',
  secret: '',
  passwordMark: '',
  expiry: '',
  allowDownload: true,
  allowComment: false,
  allowEdit: false,
  allowReshare: false,
}

/**
 * The fields within a group depend on one another: for example, a mode of 'code' or 'password'
 * needs a secret, and `passwordMark` belongs to that secret.
 */
const publicationFieldGroups = [
  ['accessMode', 'secret', 'passwordMark'],
  ['permission', 'allowComment', 'allowEdit'],
] as const

/**
 * The annotation also gives the comments state its type, which a bare `[]` passed to `useState`
 * would not.
 */
const noComments: readonly ManagedPublicationComment[] = []

export function useScopeSettings(
  notebookId: string,
  { invitation, publication, isBusy, setBusy, load, setInvitation, setPublication }: NotebookSharing,
) {
  const inviteForm = useMergeableForm(initialInvite)
  const publicationForm = useMergeableForm(initialPublication, publicationFieldGroups)
  const [comments, setComments] = useState(noComments)
  const isPublic = isFlagSet(publication?.isActive)
  // False while `publication` is null, so a missing record counts neither as public nor as
  // formerly public.
  const wasPublic = publication !== null && !isPublic

  useEffect(() => {
    // A null invitation leaves the form as it is, so the initial values or the user's input stay.
    if (invitation) inviteForm.updateUnedited(inviteFormOf(invitation))
  }, [invitation, inviteForm.updateUnedited])

  useEffect(() => {
    if (publication) publicationForm.updateUnedited(publicFormOf(publication))
  }, [publication, publicationForm.updateUnedited])

  /** `isLong`: ignored during another long action. Loads again after an error: other managers may have made changes. */
  const run = async (work: () => Promise<unknown>, successText: string, errorText: string, isLong = true) => {
    if (isLong && isBusy) return
    // Short actions neither check nor set the flag, so they can run beside a long one.
    if (isLong) setBusy(true)
    try {
      await work()
      if (successText) toast.success(successText)
    } catch (error) {
      toast.error(messageOf(error, errorText))
      // Not awaited, so the busy flag is cleared without waiting for the reload.
      void load().catch(() => {}) // the first error was reported
    }
    // Also reached after a failure, because the catch does not rethrow. A caller that awaits `run`
    // therefore can't tell from its promise whether the work succeeded.
    if (isLong) setBusy(false)
  }

  // Must keep its identity between renders: the effect below depends on it, and with a new
  // function each time every stored result would cause another request. A failed request leaves
  // the earlier comments in place.
  const refreshComments = useCallback(async () => {
    try {
      setComments(await publicationApi.getManagedComments(notebookId))
    } catch (error) {
      toast.error(messageOf(error, t('sharingScope.commentsFailed')))
    }
  }, [notebookId])

  // Comments stay readable after the publication has ended, and are only shown if there are any.
  useEffect(() => {
    // Does nothing for an active publication; those comments arrive when `refreshComments` is
    // called from outside or after a moderation.
    if (wasPublic) void refreshComments()
  }, [wasPublic, refreshComments])

  // The refresh follows success and failure alike. It catches its own errors, so the moderation's
  // error still reaches `run` unchanged. The empty success text means that no toast confirms the
  // action.
  const runModeration = (work: () => Promise<unknown>) =>
    run(() => work().finally(refreshComments), '', t('sharingScope.failed'), false)

  // Sends a partial change along with `base`, the earlier state it relies on, and stores the
  // invitation that the server returns.
  const changeInvite = (
    change: NotebookShareLinkChange,
    base: Parameters<typeof api.updateNotebookShareLink>[2],
    successText: string,
  ) =>
    run(
      async () => setInvitation(await api.updateNotebookShareLink(notebookId, change, base)),
      successText,
      t('sharingScope.failed'),
      false,
    )

  return {
    inviteForm: inviteForm.form,
    publicationForm: publicationForm.form,
    isPublic,
    isBusy,
    comments,
    refreshComments,
    editInviteForm: inviteForm.change,
    editPublicationForm: publicationForm.change,

    closeAll: async () => {
      if (
        !(await showConfirmDialog({
          title: t('sharingScope.privateQuestion'),
          description: t('sharingScope.privateWarning'),
        }))
      ) {
        return
      }
      // The steps run in order: if deleting the link fails, the publication is not revoked, and
      // `run` loads what is left. The reload is part of the work, so the busy flag stays set until
      // it has finished.
      await run(
        async () => {
          // Both, since another manager may have created either of them meanwhile.
          await api.deleteNotebookShareLink(notebookId)
          await publicationApi.revokePublication(notebookId)
          await load()
        },
        t('sharingScope.privateDone'),
        t('sharingScope.privateFailed'),
      )
    },

    saveInvite: async () => {
      // Taken once at the start, so `markSaved` gets the values that were sent even if the user
      // types on during the request.
      const { form, mergeBase } = inviteForm
      if (!isShareLinkExpiryReadable(form.expiry)) {
        toast.error(t('shareLinks.badExpiry'))
        return
      }
      const settings = inviteSettingsOf(form)
      const { maxUses } = settings
      // An empty field gives null and passes as no limit, and '5' gives 5. '0', '2.5' and 'abc'
      // (NaN) are refused before a request is made.
      if (maxUses !== null && !(Number.isSafeInteger(maxUses) && maxUses >= 1)) {
        toast.error(t('sharingScope.badMost'))
        return
      }
      const save = async () => {
        // Null without an invitation, which selects creation over update. In an update the same
        // token goes into the change and the base, so it does not itself count as a difference.
        const tokenField = invitation && { token: invitation.token }
        const saved = await showTheirsOnConflict(
          tokenField
            ? api.updateNotebookShareLink(
                notebookId,
                { ...settings, ...tokenField },
                { ...inviteSettingsOf(mergeBase), ...tokenField },
              )
            : api.createNotebookShareLink(notebookId, settings),
          async () => {
            // An update compares the stored record with the user's edits through `showTheirs`. A
            // creation had no record to start from, so `replace` takes over the one found. If
            // there is none, the form stays.
            const theirs = await api.getNotebookShareLink(notebookId)
            if (theirs) (tokenField ? inviteForm.showTheirs : inviteForm.replace)(inviteFormOf(theirs))
          },
        )
        // If the awaited call rejects, neither this nor the next line runs.
        inviteForm.markSaved(form)
        setInvitation(saved)
      }
      const done = t(invitation ? 'sharingScope.inviteSaved' : 'sharingScope.inviteOpened')
      await run(save, done, t('sharingScope.inviteFailed'))
    },

    // The base is the limit as last loaded, where null stands for no limit.
    resetJoins: () =>
      changeInvite({ resetUses: true }, { maxUses: invitation?.maxUses ?? null }, t('sharingScope.resetDone')),

    rotateInvite: async () => {
      if (
        !(await showConfirmDialog({ title: t('sharingScope.rotateTitle'), description: t('sharingScope.rotateText') }))
      ) {
        return
      }
      await changeInvite({ rotateToken: true }, 'one value', t('sharingScope.rotated'))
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
      const { form, mergeBase } = publicationForm
      if (!isShareLinkExpiryReadable(form.expiry)) {
        toast.error(t('shareLinks.badExpiry'))
        return
      }
      const needsSecret = form.accessMode === 'code' || form.accessMode === 'password'
      // Ignores a secret that was typed before the user chose a mode without one.
      const secret = needsSecret && form.secret.trim()
      // An empty field is accepted if the publication already has a secret; the request then
      // carries none.
      if (needsSecret && !secret && !isFlagSet(publication?.hasSecret)) {
        toast.error(t('sharingScope.needsSecret'))
        return
      }
      // Only an active publication lends its token. For an ended or missing one this is null,
      // which also makes a conflict replace the form.
      const token = (isPublic && publication?.token) || null
      const save = async () => {
        // A falsy `secret` spreads to nothing, so the key is absent from the request. The mark
        // goes into the base only, as `publicSettingsOf` strips it.
        const settings = { ...publicSettingsOf(form), token, ...(secret && { secret }) }
        const base = { ...publicSettingsOf(mergeBase), token, passwordMark: mergeBase.passwordMark }
        const saved = await showTheirsOnConflict(
          publicationApi.savePublication(notebookId, settings, base),
          async () => {
            const theirs = await publicationApi.getPublication(notebookId)
            if (theirs) (token ? publicationForm.showTheirs : publicationForm.replace)(publicFormOf(theirs))
          },
        )
        // The form can't work out the mark of a new secret, so it takes the one in the reply.
        publicationForm.markSaved(form, { passwordMark: saved.passwordMark ?? '' })
        setPublication(saved)
      }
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
        await load()
      }
      await run(close, t('sharingScope.publicClosed'), t('sharingScope.failed'), false)
    },

    moderateComment: (id: string, change: { isHidden: boolean } | { isResolved: boolean }) =>
      runModeration(() => publicationApi.moderateComment(notebookId, id, change)),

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
      await runModeration(() => publicationApi.deleteManagedComment(notebookId, id))
    },
  }
}

/**
 * Roles other than 'editor' are shown as 'viewer', and a limit of null or 0 becomes an empty
 * field.
 */
function inviteFormOf({ role, maxUses, expiresAt }: NotebookShareLink): InviteForm {
  return {
    role: role === 'editor' ? 'editor' : 'viewer',
    joinLimit: maxUses ? String(maxUses) : '',
    expiry: toShareLinkExpiryInput(expiresAt),
  }
}

/**
 * The way back from `inviteFormOf`: ' 12 ' gives 12 and blanks give null. Text that is no number
 * gives NaN, so `saveInvite` has to check the result.
 */
function inviteSettingsOf({ role, joinLimit, expiry }: InviteForm) {
  const maxUses = joinLimit.trim() ? Number(joinLimit.trim()) : null
  return { role, maxUses, expiresAt: fromShareLinkExpiryInput(expiry) }
}

/**
 * Flags are normalised to booleans here, so the form does not depend on how the record stores
 * them.
 */
function publicFormOf({ accessMode, permission, expiresAt, ...flags }: NotebookPublication): PublicForm {
  return {
    accessMode,
    permission,
    secret: '',
    passwordMark: flags.passwordMark ?? '',
    expiry: toShareLinkExpiryInput(expiresAt),
    allowDownload: isFlagSet(flags.allowDownload),
    allowComment: isFlagSet(flags.allowComment),
    allowEdit: isFlagSet(flags.allowEdit),
    allowReshare: isFlagSet(flags.allowReshare),
  }
}

/** The fields of a request, without the secret. */
function publicSettingsOf({ secret: _, passwordMark: __, expiry, ...settings }: PublicForm) {
  // The remaining fields already have the names and types of the request; only the expiry changes
  // its name and format.
  return { ...settings, expiresAt: fromShareLinkExpiryInput(expiry) }
}
