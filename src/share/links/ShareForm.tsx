/*
 * Renders the form that creates a share link or edits an existing one, and keeps no state of its
 * own. Values come in through `form`, and each input reports only its own field through `change`,
 * which merges it into the state held by `useNoteShares`. Submitting calls `save`, which validates
 * the values, picks create or update and reports errors. A non-null `form.editingId` switches the
 * texts to editing and adds the cancel button.
 */
import type { Ref } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { DateInput } from '@/ui/DateInput'
import { Field } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { PasswordInput } from '@/ui/PasswordInput'
import { Select } from '@/ui/Select'
import { shareLinkPermissionLabel, sharePermissions } from './records'
import type { NoteShares } from './useNoteShares'
import './texts'

/**
 * Takes just the part of the hook's result that the form needs; the list of links and their
 * actions stay outside.
 */
type ShareFormProps = Pick<NoteShares, 'form' | 'change' | 'save' | 'isSaving' | 'cancelEditing'> & {
  /**
   * Points to the DOM form element, so that the parent can reach it.
   */
  ref: Ref<HTMLFormElement>
}

export function ShareForm({ form, change, save, isSaving, cancelEditing, ref }: ShareFormProps) {
  const { t } = useTranslation()
  const isEditing = form.editingId !== null
  // The order is that of `sharePermissions`. 'comment' gets a label of its own here, while the
  // other values share theirs with the management page.
  const options = sharePermissions.map((value) => ({
    value,
    label: value === 'comment' ? t('shareLinks.viewAndComment') : shareLinkPermissionLabel(value),
  }))
  return (
    <form
      ref={ref}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page. `save`
        // ignores a submit while another one is running, so pressing Enter again starts no second
        // request.
        event.preventDefault()
        void save()
      }}
      className="flex flex-col gap-3.5 px-6 pt-[18px] pb-6 max-md:border-surface max-md:border-t-8 max-md:px-[18px] md:w-[312px] md:shrink-0 md:border-line md:border-r"
    >
      <h3 className="font-semibold">{t(isEditing ? 'shareLinks.editShare' : 'shareLinks.newShare')}</h3>
      <Field label={t('shareLinks.permission')}>
        {(id) => (
          <Select
            id={id}
            value={form.permission}
            options={options}
            onValueChange={(permission) => change({ permission })}
          />
        )}
      </Field>
      <Field label={t('shareLinks.password') + t('shareLinks.optional')}>
        {(id) => (
          <PasswordInput
            id={id}
            autoComplete="new-password"
            autoCapitalize="none"
            value={form.password}
            placeholder={t(isEditing ? 'shareLinks.keepPassword' : 'shareLinks.passwordLength')}
            onChange={(event) => change({ password: event.target.value })}
          />
        )}
      </Field>
      <Field label={t('shareLinks.validUntil') + t('shareLinks.optional')}>
        {(id) => (
          <DateInput
            // An incomplete date doesn't belong to the next link.
            key={form.editingId}
            id={id}
            type="datetime-local"
            value={form.expiry}
            onChange={(expiry) => change({ expiry })}
          />
        )}
      </Field>
      <Field label={t('shareLinks.cap') + t('shareLinks.optional')}>
        {(id) => (
          <Input
            id={id}
            type="number"
            min={1}
            step="any"
            value={form.viewLimit}
            placeholder={t('shareLinks.capHint')}
            onChange={(event) => change({ viewLimit: event.target.value })}
          />
        )}
      </Field>
      <div className="mt-1.5 flex gap-2">
        {isEditing && (
          <Button variant="ghost" onClick={cancelEditing}>
            {t('common.cancel')}
          </Button>
        )}
        <Button type="submit" busy={isSaving} className="flex-1!">
          {t(isEditing ? 'shareLinks.saveSettings' : 'shareLinks.createLink')}
        </Button>
      </div>
    </form>
  )
}
