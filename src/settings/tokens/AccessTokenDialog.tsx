/*
 * Edits the settings of an access token in a local copy and passes them to `onSubmit` once they
 * are complete. The same dialog serves new and existing tokens; for the latter it shows only the
 * access to notebooks. All inputs change the one form state through `changeForm`, and
 * `NotebookChoices` returns a whole new list for it. `useSending` supplies the busy state and the
 * error text, and the dialog can't be dismissed while it is busy. Closing after a successful save
 * isn't done here, so it is up to the owner.
 */
import { TriangleAlert } from 'lucide-react'
import { type ReactNode, type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TokenNotebookOption, TokenNotebookResource } from '@/api/routes/accounts'
import { useSending } from '@/shell/feedback/useSending'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { type AccessTokenForm, createNotebookGrant, lifetimesInDays, tokenScopeLabel } from './accessTokens'
import './texts'

interface AccessTokenDialogProps {
  title: string
  /**
   * Read only when the dialog is mounted; a later value doesn't replace what the user has typed. A
   * null `expiresInDays` means no expiry and appears as the option 'never'.
   */
  initial: AccessTokenForm
  availableScopes: readonly string[]
  notebooks: readonly TokenNotebookOption[]
  /** For existing tokens: name, scopes and expiry can't be changed. */
  resourceOnly?: boolean
  onClose(): void
  /** Rejects with a message for the user. Call `replaceForm` with settings that were saved elsewhere meanwhile. */
  onSubmit(form: AccessTokenForm, replaceForm: (savedForm: AccessTokenForm) => void): Promise<void>
}

export function AccessTokenDialog({
  title,
  initial,
  availableScopes,
  notebooks,
  resourceOnly = false,
  onClose,
  onSubmit,
}: AccessTokenDialogProps) {
  const { t } = useTranslation()
  // Also replaced as a whole through `replaceForm`, which is this setter.
  const [form, setForm] = useState(initial)
  const { isBusy, error, setError, send } = useSending(t('accessTokens.saveFailed'))
  const nameField = useRef<HTMLInputElement>(null)
  // Connects the save button with the form. The button is in the footer, outside the form element,
  // and could not submit it otherwise.
  const formId = useId()
  // Merges into the latest state, so that fields not named in `changes` survive. Switching to
  // unrestricted access therefore keeps the chosen notebooks, and they are back when the user
  // returns to the restricted mode.
  const changeForm = (changes: Partial<AccessTokenForm>) => setForm((before) => ({ ...before, ...changes }))

  const save = (event: SubmitEvent) => {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault()
    const name = form.name.trim()
    // Removes the error of the previous attempt before checking again.
    setError('')
    // With `resourceOnly`, the fields for name and scopes aren't displayed, so the user could not
    // correct an error in them. An empty selection of notebooks is no error in either case; the
    // form only warns about it.
    if (!resourceOnly && !name) {
      setError(t('accessTokens.nameMissing'))
      return
    }
    if (!resourceOnly && form.scopes.length === 0) {
      setError(t('accessTokens.scopeMissing'))
      return
    }
    // Sends the trimmed name, while the input keeps the text as typed.
    void send(() => onSubmit({ ...form, name }, setForm))
  }
  return (
    <Dialog
      open
      size="lg"
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={title}
      initialFocus={resourceOnly ? undefined : nameField}
      style={{ maxWidth: '42rem' }}
      footer={
        <>
          <ErrorLine text={error} className="basis-full" />
          <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy}>
            {t('common.save')}
          </DialogActions>
        </>
      }
    >
      <form id={formId} onSubmit={save} className="space-y-5">
        {!resourceOnly && (
          <>
            <Field label={t('accessTokens.name')}>
              <Input
                ref={nameField}
                aria-label={t('accessTokens.name')}
                value={form.name}
                maxLength={64}
                placeholder={t('accessTokens.namePlaceholder')}
                onChange={(event) => changeForm({ name: event.target.value })}
              />
            </Field>
            <Field label={t('accessTokens.scopes')}>
              <div className="grid grid-cols-2 gap-x-4 gap-y-2">
                {availableScopes.map((scope) => (
                  <Checkbox
                    key={scope}
                    checked={form.scopes.includes(scope)}
                    label={tokenScopeLabel(scope)}
                    onCheckedChange={(checked) => {
                      // Removing the scope first means that it can't be in the list twice,
                      // whatever the state was before. A newly checked scope goes to the end.
                      const others = form.scopes.filter((one) => one !== scope)
                      changeForm({ scopes: checked ? [...others, scope] : others })
                    }}
                  />
                ))}
              </div>
            </Field>
          </>
        )}
        <Field label={t('accessTokens.resources')}>
          <div className="grid gap-2 sm:grid-cols-2">
            {(['restricted', 'unrestricted'] as const).map((mode) => (
              <button
                key={mode}
                type="button"
                aria-pressed={form.resourceMode === mode}
                onClick={() => changeForm({ resourceMode: mode })}
                className="rounded-card border border-line px-3.5 py-2.5 text-left hover:bg-hover aria-pressed:border-accent aria-pressed:bg-accent-muted"
              >
                <span className="block font-medium">{t(`accessTokens.${mode}`)}</span>
                <span className="block text-sm text-tertiary">{t(`accessTokens.${mode}Hint`)}</span>
              </button>
            ))}
          </div>
        </Field>
        {form.resourceMode === 'restricted' && (
          <Field
            label={t('accessTokens.notebooks')}
            aside={t('accessTokens.chosen', { length: form.notebookResources.length })}
          >
            <NotebookChoices
              notebooks={notebooks}
              selected={form.notebookResources}
              onChange={(notebookResources) => changeForm({ notebookResources })}
            />
            {form.notebookResources.length === 0 && (
              <p className="mt-2 flex items-center gap-1.5 text-danger text-sm">
                <TriangleAlert className="size-3.5" />
                {t('accessTokens.emptyWarning')}
              </p>
            )}
          </Field>
        )}
        {!resourceOnly && (
          <Field label={t('accessTokens.life')}>
            <SegmentedChoice
              label={t('accessTokens.life')}
              value={String(form.expiresInDays ?? 'never')}
              options={[
                ...lifetimesInDays.map((days) => ({ value: String(days), label: days + t('accessTokens.days') })),
                { value: 'never', label: t('accessTokens.never') },
              ]}
              onChange={(value) => changeForm({ expiresInDays: value === 'never' ? null : Number(value) })}
            />
          </Field>
        )}
      </form>
    </Dialog>
  )
}

/**
 * The heading is plain text and isn't linked to any control, so the controls inside need their own
 * accessible names. `aside` is for a short addition at the right, such as the number of chosen
 * notebooks.
 */
function Field({ label, aside, children }: { label: string; aside?: string; children: ReactNode }) {
  return (
    <section>
      <p className="mb-1.5 flex font-medium text-secondary">
        <span className="flex-1">{label}</span>
        {aside && <span className="font-normal text-sm text-tertiary">{aside}</span>}
      </p>
      {children}
    </section>
  )
}

/**
 * A notebook is chosen if `selected` has an entry with its id; there are no entries for the
 * others.
 */
interface NotebookChoicesProps {
  notebooks: readonly TokenNotebookOption[]
  selected: readonly TokenNotebookResource[]
  /**
   * Gets the complete new list, not just the entry that changed.
   */
  onChange(selected: TokenNotebookResource[]): void
}

function NotebookChoices({ notebooks, selected, onChange }: NotebookChoicesProps) {
  const { t } = useTranslation()
  // Must stay below `useTranslation`, since hooks have to run in the same order on each render.
  if (notebooks.length === 0) return <p className="text-tertiary">{t('accessTokens.noNotebooks')}</p>
  // Copies only the entry with this id and keeps the order. With an id that isn't selected, the
  // new list has the same entries as before.
  const changeEntry = (id: string, changes: Partial<TokenNotebookResource>) =>
    onChange(selected.map((entry) => (entry.notebookId === id ? { ...entry, ...changes } : entry)))
  return (
    <ul className="max-h-64 divide-y divide-line overflow-y-auto rounded-card border border-line px-3.5">
      {notebooks.map((notebook) => {
        // `canWrite` decides whether write access is offered at all; without it, reading is the
        // only option in the list.
        const { id, name, canWrite } = notebook
        // Undefined if the notebook isn't chosen. The permission and the option for the notebooks
        // below it appear only with an entry, because they are stored in it.
        const entry = selected.find(({ notebookId }) => notebookId === id)
        return (
          <li key={id} className="py-2">
            <div className="flex min-h-8 items-center gap-3">
              <Checkbox
                checked={entry !== undefined}
                label={name}
                onCheckedChange={(checked) => {
                  // Unchecking discards the entry together with its permission. Checking the
                  // notebook again starts with a new grant from `createNotebookGrant`, at the end
                  // of the list.
                  const others = selected.filter(({ notebookId }) => notebookId !== id)
                  onChange(checked ? [...others, createNotebookGrant(notebook)] : others)
                }}
                className="min-w-0 flex-1"
              />
              {entry && (
                <Select<'read' | 'write'>
                  aria-label={t('accessTokens.permissionOf', { name })}
                  value={entry.permission}
                  options={[
                    { value: 'read', label: t('accessTokens.readOnly') },
                    ...(canWrite ? [{ value: 'write' as const, label: t('accessTokens.readWrite') }] : []),
                  ]}
                  onValueChange={(permission) => changeEntry(id, { permission })}
                  className="w-36"
                />
              )}
            </div>
            {entry && (
              <Checkbox
                checked={entry.includeDescendants}
                label={t('accessTokens.below')}
                onCheckedChange={(includeDescendants) => changeEntry(id, { includeDescendants })}
                className="mt-1 ml-6 text-sm"
              />
            )}
          </li>
        )
      })}
    </ul>
  )
}
