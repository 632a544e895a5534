/*
 * Lets the user choose how far the notebook is open: private, by invitation link, or public. Each
 * scope is a section with its own controls, and the current one is marked from `sharing.scope`.
 * Saved data and links come from `sharing`, while `settings` holds the form drafts and the actions
 * that save or close them. Edits go to the draft through the edit functions and take effect when
 * the form is submitted. Comment moderation follows below the sections when there is something to
 * moderate.
 */
import clsx from 'clsx'
import { Copy, Globe, Link2, Lock, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { DateInput } from '@/ui/DateInput'
import { Field, WarningLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { CommentModeration } from './CommentModeration'
import { isFlagSet, type NotebookShareScope } from './records'
import type { NotebookSharing } from './useNotebookSharing'
import type { ScopeSettings } from './useScopeSettings'
import '../texts'
import './texts'

interface ScopeProps {
  /**
   * What is saved on the server, as last loaded.
   */
  sharing: NotebookSharing
  /**
   * The drafts of both forms, with the actions that send them.
   */
  settings: ScopeSettings
}

/**
 * Used for both the fields and the checkboxes of the publication form, so that their columns line
 * up.
 */
const gridClass = 'grid gap-3 sm:grid-cols-2'

/**
 * The sections don't exclude one another. `scopeOf` puts a publication before an invitation, so an
 * invitation may exist while the public section is marked, and its link can still be managed here.
 * The private section needs no form: its button closes what is open and is left out when the scope
 * is already private. Moderation also stays visible after a publication ends, as long as there are
 * comments.
 */
export function ScopeView({ sharing, settings }: ScopeProps) {
  const { t } = useTranslation()
  return (
    <div className="divide-y divide-line">
      <Section kind="private" icon={Lock} current={sharing.scope}>
        {sharing.scope !== 'private' && (
          <Button variant="outline" disabled={settings.isBusy} onClick={() => void settings.closeAll()}>
            {t('sharingScope.makeCurrent')}
          </Button>
        )}
      </Section>
      <Section kind="invite" icon={Link2} current={sharing.scope}>
        <Invitation sharing={sharing} settings={settings} />
      </Section>
      <Section kind="public" icon={Globe} current={sharing.scope}>
        <Publication sharing={sharing} settings={settings} />
      </Section>
      {(settings.isPublic || settings.comments.length > 0) && <CommentModeration settings={settings} />}
    </div>
  )
}

interface SectionProps {
  kind: NotebookShareScope
  icon: LucideIcon
  /**
   * The scope in force, which may differ from the section's own `kind`.
   */
  current: NotebookShareScope
  children: ReactNode
}

/**
 * The frame shared by the three scopes. `kind` picks the texts, as in `inviteTitle` and
 * `inviteText`, and the section is highlighted when `kind` equals `current`.
 */
function Section({ kind, icon: Icon, current, children }: SectionProps) {
  const { t } = useTranslation()
  const isCurrent = kind === current
  // Undefined drops the `aria-current` attribute, so the sections that don't apply carry no such
  // mark at all.
  return (
    <section aria-current={isCurrent || undefined} className="flex gap-3.5 px-6 py-5 max-md:gap-3 max-md:px-[18px]">
      <Icon
        aria-hidden
        className={clsx('mt-0.5 size-[18px] shrink-0', isCurrent ? 'text-accent-strong' : 'text-tertiary')}
      />
      <div className="min-w-0 flex-1">
        <h3 className="flex flex-wrap items-center gap-2 font-semibold">
          {t(`sharingScope.${kind}Title`)}
          {isCurrent && <Badge tone="accent">{t('sharingScope.current')}</Badge>}
        </h3>
        <p className="mb-3 text-sm text-tertiary">{t(`sharingScope.${kind}Text`)}</p>
        {children}
      </div>
    </section>
  )
}

/**
 * One form serves both for opening an invitation and for editing it. Whether `invitation` exists
 * decides the label of the submit button and whether the link with its actions is displayed.
 */
function Invitation({ sharing, settings }: ScopeProps) {
  const { t } = useTranslation()
  const { invitation, inviteUrl, copy } = sharing
  const { inviteForm, editInviteForm, isBusy } = settings
  // Joins so far, with the limit if there is one: 3 uses with a limit of 10 give `3 / 10`, and
  // without a limit just `3`. A limit of 0 also counts as none here.
  const count = `${invitation?.useCount ?? 0}${invitation?.maxUses ? ` / ${invitation.maxUses}` : ''}`
  // The label doubles as the text key, and `close` is the one displayed as dangerous.
  const renderTextButton = (label: 'reset' | 'newLink' | 'close', onClick: () => void) => (
    <Button size="sm" variant="ghost" onClick={onClick} className={clsx(label === 'close' && 'text-danger')}>
      {t(`sharingScope.${label}`)}
    </Button>
  )
  // The join limit stays a string in the draft, so the field can be empty, which the placeholder
  // describes as no limit. `min` makes the browser refuse a submit with a number below 1, while
  // `step="any"` turns off its check for whole steps.
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page, losing the
        // dialog.
        event.preventDefault()
        void settings.saveInvite()
      }}
    >
      <div className="grid gap-3 sm:grid-cols-3">
        <Field label={t('sharingScope.role')}>
          {(id) => (
            <Select
              id={id}
              value={inviteForm.role}
              options={[
                { value: 'viewer', label: t('sharingScope.viewer') },
                { value: 'editor', label: t('sharingScope.editor') },
              ]}
              onValueChange={(role) => editInviteForm({ role })}
            />
          )}
        </Field>
        <Field label={t('sharingScope.mostJoins')}>
          {(id) => (
            <Input
              id={id}
              type="number"
              min={1}
              step="any"
              placeholder={t('sharingScope.noLimit')}
              value={inviteForm.joinLimit}
              onChange={(event) => editInviteForm({ joinLimit: event.target.value })}
            />
          )}
        </Field>
        <ExpiryField value={inviteForm.expiry} onChange={(expiry) => editInviteForm({ expiry })} />
      </div>
      {invitation && (
        <>
          <CopyableLink label={t('sharingScope.inviteLink')} address={inviteUrl} onCopy={() => void copy(inviteUrl)} />
          {invitation.isBehindPassword && <FolderPasswordWarning />}
          <div className="mt-1.5 flex flex-wrap items-center">
            <span className="mr-auto text-sm text-tertiary tabular-nums">{t('sharingScope.joined', { n: count })}</span>
            {renderTextButton('reset', () => void settings.resetJoins())}
            {renderTextButton('newLink', () => void settings.rotateInvite())}
            {renderTextButton('close', () => void settings.closeInvite())}
          </div>
        </>
      )}
      <Button type="submit" variant="outline" disabled={isBusy} className="mt-3">
        {t(invitation ? 'sharingScope.saveInvite' : 'sharingScope.openInvite')}
      </Button>
    </form>
  )
}

/**
 * Shows a link that can be read but not edited. Focusing the field selects the whole address, so
 * it can also be copied by keyboard if the clipboard button fails.
 */
function CopyableLink({ label, address, onCopy }: { label: string; address: string; onCopy(): void }) {
  const { t } = useTranslation()
  return (
    <div className="mt-3 flex gap-2">
      <Input readOnly aria-label={label} value={address} onFocus={(event) => event.target.select()} />
      <Button size="lg" variant="outline" icon={<Copy />} onClick={onCopy}>
        {t('common.copy')}
      </Button>
    </div>
  )
}

/**
 * Exported because the overview shows the same warning next to its copy button.
 */
export function FolderPasswordWarning() {
  const { t } = useTranslation()
  return <WarningLine className="mt-2">{t('share.behindPassword')}</WarningLine>
}

/**
 * The value is the string of a `datetime-local` input: local time without a time zone, or empty if
 * no date is set. Whoever sends it has to convert it.
 */
function ExpiryField({ value, onChange }: { value: string; onChange(value: string): void }) {
  const { t } = useTranslation()
  return (
    <Field label={t('sharingScope.expiry')}>
      {(id) => <DateInput id={id} type="datetime-local" value={value} onChange={onChange} />}
    </Field>
  )
}

/**
 * Opens a publication or edits the active one. The fields show the draft, whereas the link, the
 * password warning and the close button depend on `isPublic`, so they don't appear merely because
 * the form was filled in.
 */
function Publication({ sharing, settings }: ScopeProps) {
  const { t } = useTranslation()
  const { publication, publicUrl, copy } = sharing
  const { publicationForm, editPublicationForm, isPublic, isBusy } = settings
  // Taken from the draft, not from the saved publication, so the secret field and the checkboxes
  // react before anything is saved.
  const { accessMode, permission } = publicationForm
  // Tells whether the server already has a secret. It changes just the placeholder, which then
  // says that the secret is kept instead of asking for one.
  const hasSecret = isFlagSet(publication?.hasSecret)
  // `as const` keeps the literal types, so the selected value fits the draft and the text keys can
  // be checked.
  const modes = (['public', 'link', 'code', 'password'] as const).map((value) => ({
    value,
    label: t(`sharingScope.${value}`),
  }))
  const permissions = (['read', 'comment', 'write'] as const).map((value) => ({
    value,
    label: t(`sharingScope.${value}`),
  }))
  // These names are the draft's fields as well as the text keys, so a single loop can read, label
  // and change the four checkboxes.
  const checkboxes = ['allowDownload', 'allowComment', 'allowEdit', 'allowReshare'] as const
  // Choosing a permission also sets two checkboxes: `read` clears commenting and editing,
  // `comment` turns on commenting alone, and `write` turns on both. Downloading and resharing
  // aren't part of that change. The box for editing is disabled unless the permission is `write`;
  // because a lower choice clears it in the same step, it isn't left checked and out of reach.
  // `new-password` asks the browser not to fill in a saved login as the secret.
  return (
    <form
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and reloading the page.
        event.preventDefault()
        void settings.savePublication()
      }}
    >
      <div className={gridClass}>
        <Field label={t('sharingScope.accessMode')}>
          {(id) => (
            <Select
              id={id}
              value={accessMode}
              options={modes}
              onValueChange={(next) => editPublicationForm({ accessMode: next })}
            />
          )}
        </Field>
        <Field label={t('sharingScope.basePermission')}>
          {(id) => (
            <Select
              id={id}
              value={permission}
              options={permissions}
              onValueChange={(next) =>
                editPublicationForm({ permission: next, allowComment: next !== 'read', allowEdit: next === 'write' })
              }
            />
          )}
        </Field>
        {(accessMode === 'code' || accessMode === 'password') && (
          <Field label={t(accessMode === 'code' ? 'sharingScope.secretCode' : 'sharingScope.secretPassword')}>
            {(id) => (
              <Input
                id={id}
                type={accessMode === 'password' ? 'password' : 'text'}
                autoComplete="new-password"
                autoCapitalize="none"
                placeholder={t(hasSecret ? 'sharingScope.keepSecret' : 'sharingScope.setSecret')}
                value={publicationForm.secret}
                onChange={(event) => editPublicationForm({ secret: event.target.value })}
              />
            )}
          </Field>
        )}
        <ExpiryField value={publicationForm.expiry} onChange={(expiry) => editPublicationForm({ expiry })} />
      </div>
      <div className={clsx(gridClass, 'mt-3.5 gap-y-2.5!')}>
        {checkboxes.map((name) => (
          <Checkbox
            key={name}
            checked={publicationForm[name]}
            disabled={name === 'allowEdit' && permission !== 'write'}
            label={t(`sharingScope.${name}`)}
            onCheckedChange={(isOn) => editPublicationForm({ [name]: isOn })}
          />
        ))}
      </div>
      {isPublic && (
        <CopyableLink label={t('sharingScope.publicLink')} address={publicUrl} onCopy={() => void copy(publicUrl)} />
      )}
      {isPublic && publication?.isBehindPassword && <FolderPasswordWarning />}
      <div className="mt-3.5 flex flex-wrap gap-2">
        <Button type="submit" variant="outline" disabled={isBusy}>
          {t(isPublic ? 'sharingScope.savePublic' : 'sharingScope.openPublic')}
        </Button>
        {isPublic && (
          <Button variant="ghost" onClick={() => void settings.closePublication()} className="text-danger">
            {t('sharingScope.closePublic')}
          </Button>
        )}
      </div>
    </form>
  )
}
