/*
 * Manages the share links of one note: loading them, the form for creating or editing, and the
 * actions on a link. The form state keeps the typed values next to `mergeBase`, the stored values
 * they started from, so that an update can detect and merge changes by others. After a successful
 * change `reload` announces it and loads the links again. A create request without a response is
 * remembered by the ids known before it, and the next successful load then recognises the new link
 * and lets the form edit it.
 */
import { useCallback, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteShare, SharePermission } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { useLoad } from '@/lib/useLoad'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { type MergeableForm, mergePreferringTheirs, showTheirsOnConflict } from '@/shell/mergeableForm'
import { changeLink, type ShareAction } from './changeLink'
import { fromShareLinkExpiryInput, isShareLinkExpiryReadable, toShareLinkExpiryInput } from './records'
import { usePublicOrigin } from './usePublicOrigin'
import './texts'

interface ShareFormFields {
  /** null: a new link. */
  editingId: string | null
  permission: SharePermission
  /**
   * Only a newly typed password. Empty while editing means that the stored one is kept.
   */
  password: string
  /** Identifies the stored password without revealing it, to detect changes by others. */
  passwordMark: string
  /** Local time, `YYYY-MM-DDTHH:mm`. */
  expiry: string
  /**
   * The raw text of the field; `settingsOf` converts it to a number.
   */
  viewLimit: string
}

export type NoteShares = ReturnType<typeof useNoteShares>

const emptyForm: ShareFormFields = {
  editingId: null,
  permission: 'view',
  password: '',
  passwordMark: '',
  expiry: '',
  viewLimit: '',
}
const emptyFormState: MergeableForm<ShareFormFields> = { form: emptyForm, mergeBase: emptyForm }
/**
 * A password and its mark describe the same thing, so merging has to treat them as one unit.
 */
const groups = [['password', 'passwordMark']] as const

export function useNoteShares(noteId: string, initialShareId: string | undefined) {
  const { publicOrigin } = usePublicOrigin()
  // Null until the first successful load, which differs from a note without links.
  const [links, setLinks] = useState<readonly NoteShare[] | null>(null)
  const [isLoading, setLoading] = useState(true)
  const [isSaving, setSaving] = useState(false)
  const [{ form, mergeBase }, setState] = useState(emptyFormState)
  // Note and share whose initial selection has been done.
  const appliedInitialKey = useRef('')
  /** After an unconfirmed create request: the link ids from before it. A link with another id is the created one. */
  const idsBeforeRequest = useRef<ReadonlySet<string> | null>(null)

  // Has to be stable, because `load` lists it as a dependency.
  const edit = useCallback((link: NoteShare) => {
    setState({ form: formOf(link), mergeBase: formOf(link) })
  }, [])

  /** Loads the links. Returns the link that an unconfirmed request has created; the form then edits it. */
  const load = useLoad(
    async (isLatest) => {
      setLoading(true)
      try {
        const answer = await api.getSharesByNote(noteId)
        // An answer that a newer load has overtaken must change nothing, including the remembered
        // ids.
        if (!isLatest()) return
        setLinks(answer)
        // With remembered ids a and b and an answer of a, b, c, this finds c. Without remembered
        // ids the comparison is `undefined === false`, so nothing is found. A failed load skips
        // the reset below, and the ids stay for the next attempt.
        const created = answer.find(({ id }) => idsBeforeRequest.current?.has(id) === false)
        idsBeforeRequest.current = null
        // If the form is already editing a link, it is left alone.
        if (created) setState((before) => (before.form.editingId ? before : withTypedSettings(created, before.form)))
        const initialKey = `${noteId} ${initialShareId}`
        // The initial link is opened once per note and share. Otherwise each reload would pull the
        // form back to it.
        if (created || !initialShareId || appliedInitialKey.current === initialKey) return created
        appliedInitialKey.current = initialKey
        const initial = answer.find(({ id }) => id === initialShareId)
        if (initial) edit(initial)
        else toast.warning(t('shareLinks.gone'))
      } catch (error) {
        if (isLatest()) toast.error(messageOf(error, t('shareLinks.loadFailed')))
      } finally {
        // An overtaken load leaves the flag to the newer one.
        if (isLatest()) setLoading(false)
      }
      return undefined
    },
    [noteId, initialShareId, edit],
  )

  /** `deletedId`: id of a deleted link. If the form was editing it, it is cleared. */
  const reload = (deletedId?: string) => {
    // Checked inside the updater, against the current form rather than the one from when the
    // request began.
    if (deletedId) setState((before) => (before.form.editingId === deletedId ? emptyFormState : before))
    announce('sorna:note-shares-changed')
    void load()
  }

  // After a conflict, fetches the stored link and merges it into the form, unless the user has
  // moved on to another link meanwhile.
  const showTheirs = async (id: string) => {
    const theirs = formOf(await api.getShare(id))
    setState((before) => (before.form.editingId === id ? mergePreferringTheirs(before, theirs, groups) : before))
    reload()
  }

  const save = async () => {
    if (isSaving) return
    // Must come before `settingsOf`, which throws on an unreadable date, outside of the `try`
    // below.
    if (!isShareLinkExpiryReadable(form.expiry)) {
      toast.error(t('shareLinks.badExpiry'))
      return
    }
    const settings = settingsOf(form)
    const { permission, expiresAt, maxViews } = settings
    // Rejects 0, 2.5 and text, which becomes NaN. An empty field is null and means no limit.
    if (maxViews !== null && !(Number.isSafeInteger(maxViews) && maxViews >= 1)) {
      toast.error(t('shareLinks.badCap'))
      return
    }
    setSaving(true)
    // If an unconfirmed request has created the link, this updates it instead of creating a second one.
    const createdLink = idsBeforeRequest.current ? await load() : undefined
    // `load` has updated the state, but this call still sees the old `form`, so the same
    // combination is built again here.
    const { form: typed, mergeBase: stored } = createdLink ? withTypedSettings(createdLink, form) : { form, mergeBase }
    const { editingId } = typed
    const password = form.password.trim()
    // A blank password gives an empty string, and spreading that adds no field.
    const withPassword = password && { password }
    try {
      if (editingId) {
        // The values the edit started from, with the mark in place of the password.
        const base = { ...settingsOf(stored), passwordMark: stored.passwordMark }
        const { isActive } = await showTheirsOnConflict(
          api.updateShare(editingId, { ...settings, ...withPassword }, base),
          () => showTheirs(editingId),
        )
        // Saving doesn't send `isActive`. If the list showed the link as active but the answer
        // says otherwise, it was switched off meanwhile, and the user is told so.
        const isShownActive = links?.some((link) => link.id === editingId && link.isActive)
        if (isShownActive && !isActive) toast.warning(t('shareLinks.staysOff'))
        else toast.success(t('shareLinks.settingsSaved'))
      } else {
        // Creating leaves out unset limits, whereas an update sends them as null.
        const limits = { ...(expiresAt && { expiresAt }), ...(maxViews !== null && { maxViews }) }
        await api.createShare({ noteId, permission, ...withPassword, ...limits })
        toast.success(t(publicOrigin.requiresAnonymousCheck ? 'shareLinks.createdCheck' : 'shareLinks.created'))
      }
      setState(emptyFormState)
      reload()
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.saveFailed')))
      // The link no longer exists, so the form that was editing it is cleared.
      if (editingId && statusOf(error) === 404) reload(editingId)
      // Without a response, the link may have been created.
      else if (!statusOf(error)) {
        // Remembered before loading: the `load` below compares against it and, if the link was
        // created after all, turns the form into editing it. If that load fails as well, the next
        // `save` tries again.
        if (!editingId && links) idsBeforeRequest.current = new Set(links.map(({ id }) => id))
        void load()
      }
    }
    // Reached after success and failure alike, as the `catch` handles the error without
    // rethrowing.
    setSaving(false)
  }

  const runAction = async (link: NoteShare, action: ShareAction) => {
    // Texts for each action. Switching is easily undone and has no question; the others ask first.
    const actions = {
      switch: { done: link.isActive ? 'switchedOff' : 'switchedOn', question: undefined },
      reset: { done: 'resetDone', question: ['resetTitle', 'resetText'] },
      rotate: { done: 'rotated', question: ['rotateTitle', 'rotateText'] },
      delete: { done: 'deleted', question: ['deleteTitle', 'deleteText'] },
    } as const
    const { done, question } = actions[action]
    if (question) {
      const isAgreed = await showConfirmDialog({
        title: t(`shareLinks.${question[0]}`),
        description: t(`shareLinks.${question[1]}`),
        danger: action === 'delete',
      })
      if (!isAgreed) return
    }
    try {
      await changeLink(link, action)
      toast.success(t(`shareLinks.${done}`))
      reload(action === 'delete' ? link.id : undefined)
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.actionFailed')))
      // With a response the list may be outdated, so it is reloaded; a 404 also clears a form
      // editing this link. Without a response nothing is reloaded.
      if (statusOf(error)) reload(statusOf(error) === 404 ? link.id : undefined)
    }
  }

  return {
    links,
    isLoading,
    isSaving,
    form,
    // Changes only `form`. `mergeBase` has to keep the stored values, or changes by others
    // couldn't be told from typed ones.
    change: (fields: Partial<ShareFormFields>) =>
      setState((before) => ({ ...before, form: { ...before.form, ...fields } })),
    cancelEditing: () => setState(emptyFormState),
    load,
    edit,
    save,
    runAction,
  }
}

function formOf({ id: editingId, permission, passwordMark = '', expiresAt, maxViews }: NoteShare): ShareFormFields {
  // No limit becomes an empty field instead of "null" or "0".
  const viewLimit = maxViews ? String(maxViews) : ''
  return { editingId, permission, password: '', passwordMark, expiry: toShareLinkExpiryInput(expiresAt), viewLimit }
}

/**
 * Turns typed settings into an edit of an existing link: the user's values stay, while id, mark
 * and merge base come from the link.
 */
const withTypedSettings = (link: NoteShare, typed: ShareFormFields): MergeableForm<ShareFormFields> => ({
  form: { ...typed, editingId: link.id, passwordMark: link.passwordMark ?? '' },
  mergeBase: formOf(link),
})

/** The fields of a request, without the password. */
function settingsOf({ permission, expiry, viewLimit }: ShareFormFields) {
  // The check for blank text is needed because `Number('')` is 0, not "no limit".
  const maxViews = viewLimit.trim() ? Number(viewLimit.trim()) : null
  return { permission, expiresAt: fromShareLinkExpiryInput(expiry), maxViews }
}
