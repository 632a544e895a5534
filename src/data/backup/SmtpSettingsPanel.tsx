/*
 * Shows, edits and tests the server's mail account in a foldable panel. The settings are fetched
 * when the panel is first opened, then kept as `form` with the edits and `base` with the state
 * last received. Saving sends both, so that edits can be merged, and shows the settings that come
 * back. Folding removes the content but not the state held in the panel, so unsaved settings
 * survive it; the address for the test mail and the unfolded guide don't.
 */
import { Info, Mail } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { SmtpSettings, SmtpSettingsChange } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Field, TextField } from '@/ui/Field'
import { NumberInput } from '@/ui/NumberInput'
import { Spinner } from '@/ui/Spinner'
import { saveConnection } from '../connectionForm'
import { Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import type { RunWithSudo } from '../useSudo'
import { Foldable } from './Foldable'
import { EMAIL_ADDRESS_PATTERN } from './mailAddress'
import { getMailProviders } from './mailProviders'
import '../texts'

/**
 * Also the value that the port field takes when it is emptied.
 */
const defaultPort = 465
/**
 * Fills the form until the settings are loaded. It must not reach the server, so the save button
 * waits for `isLoaded`.
 */
const defaultSettings: SmtpSettings = {
  enabled: false,
  host: '',
  port: defaultPort,
  secure: true,
  username: '',
  fromName: '',
  fromEmail: '',
  hasPassword: false,
  connection: '',
}

/** The server's account for sending mail. The server never returns the stored password. */
export function SmtpSettingsPanel({ runWithSudo }: { runWithSudo: RunWithSudo }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Set only by a successful load. After a failure it stays false, so folding and opening the
  // panel again makes another attempt.
  const [isLoaded, setLoaded] = useState(false)
  // Can stay true if the panel is folded during the request, because the late answer is then
  // ignored. It is therefore read only together with `isLoaded`.
  const [isLoading, setLoading] = useState(false)
  const [form, setForm] = useState(defaultSettings)
  // The settings as last received from the server. They are the base for merging, and their host
  // decides whether the stored password may be kept.
  const [base, setBase] = useState(defaultSettings)
  // Holds only a newly typed password. The stored one is known here merely as `hasPassword`.
  const [password, setPassword] = useState('')
  const { running, message, setMessage, run } = useServerWork<'save'>()

  // Loads at most once successfully. A failure changes none of the dependencies, so the request
  // isn't repeated in a loop; the error remains visible above the disabled save button.
  useEffect(() => {
    if (!isOpen || isLoaded) return
    let isCurrent = true
    setLoading(true)
    api.email
      .getSmtp()
      .then(
        (settings) => {
          // Folding the panel or leaving the page ends this run of the effect. Its answer must
          // then be dropped, or it could replace newer state.
          if (!isCurrent) return
          setForm(settings)
          setBase(settings)
          setLoaded(true)
        },
        (error) => isCurrent && setMessage({ kind: 'error', text: messageOf(error, t('dataFailure.loading')) }),
      )
      .finally(() => isCurrent && setLoading(false))
    return () => {
      isCurrent = false
    }
  }, [isOpen, isLoaded, setMessage, t])

  // Builds on the `form` of the current render. Fields that change together belong in one call,
  // since a second call in the same event would undo the first.
  const change = (fields: Partial<SmtpSettings>) => setForm({ ...form, ...fields })

  // Sets form and base to the same settings, so nothing counts as edited. The password is cleared
  // too; otherwise the next save would send it again.
  const showStored = (settings: SmtpSettings) => {
    setForm(settings)
    setBase(settings)
    setPassword('')
  }

  // Passed to `saveConnection` as its way to fetch the stored settings. It shows them, which
  // discards the edits and the typed password, and also returns them.
  const load = async () => {
    const settings = await api.email.getSmtp()
    showStored(settings)
    return settings
  }

  // For another server, the password must be entered again.
  const isPasswordKept = form.hasPassword && form.host.trim() === base.host

  const save = () =>
    run(
      'save',
      async () => {
        // Stops before any request if a password is stored, the host differs and no new password
        // was typed. With the stored host 'a', changing it to 'b' asks for the password, while 'a'
        // with a space after it doesn't, as the form's host is trimmed. Returning the message from
        // within `run` shows it like any other outcome.
        if (form.hasPassword && !isPasswordKept && !password) {
          return { kind: 'error', text: t('dataManager.smtp.passwordOfOther') }
        }
        // Spreading an empty string adds no field. With nothing typed, the request therefore has
        // no `password` instead of an empty one.
        const settings = { ...toSettingsChange(form), ...(password && { password }) }
        // `toSettingsChange` leaves out `connection`, so it is added here from the base. Both
        // sides go through the same function and are trimmed alike, so spaces at the ends don't
        // make them differ.
        const mergeBase = { ...toSettingsChange(base), connection: base.connection }
        // The listed fields are those that make up the connection. `show` replaces the form alone
        // and leaves base and password as they are, unlike `load`, which resets all three.
        const saved = await saveConnection(
          runWithSudo((token) => api.email.putSmtp(settings, mergeBase, token)),
          { form, base, connection: ['host', 'port', 'secure', 'username'], load, show: setForm },
        )
        // Cancelling keeps the edits and the typed password, so the user can simply save again.
        if (saved === 'cancelled') return null
        // Takes the server's answer instead of the form, so the next save starts from what is
        // really stored, including its new `connection`.
        showStored(saved)
        return { kind: 'success', text: t('dataManager.smtp.saveSuccess') }
      },
      (error) => t('dataManager.smtp.saveFailed', { error }),
    )

  // False until the settings are loaded, which React renders as nothing. The defaults would
  // otherwise announce the account as disabled.
  const status = isLoaded && (
    <>
      {t(form.enabled ? 'dataManager.smtp.enabled' : 'dataManager.smtp.disabled')}
      {form.updatedAt && ` · ${formatDayAndTime(form.updatedAt)}`}
    </>
  )
  return (
    <Foldable icon={<Mail />} title={t('dataManager.smtp.title')} extra={status} open={isOpen} onOpenChange={setOpen}>
      <p className="text-sm text-tertiary">{t('dataManager.smtp.description')}</p>
      <ProviderGuide />
      {isLoading && !isLoaded ? (
        <p className="flex items-center gap-2 text-tertiary">
          <Spinner />
          {t('common.loading')}
        </p>
      ) : (
        <>
          <Checkbox
            checked={form.enabled}
            label={t('dataManager.smtp.enable')}
            onCheckedChange={(enabled) => change({ enabled })}
          />
          <div className="grid gap-3 sm:grid-cols-3">
            <div className="sm:col-span-2">
              <TextField
                label={t('dataManager.smtp.host')}
                placeholder="smtp.example.com"
                value={form.host}
                onChange={(host) => change({ host })}
              />
            </div>
            <Field label={t('dataManager.smtp.port')}>
              {(id) => (
                <NumberInput
                  id={id}
                  min={1}
                  max={65535}
                  emptyValue={defaultPort}
                  value={form.port}
                  onChange={(port) => change({ port })}
                />
              )}
            </Field>
          </div>
          <Checkbox
            checked={form.secure}
            label={t('dataManager.smtp.secure')}
            onCheckedChange={(secure) => change({ secure })}
          />
          <div className="grid gap-3 sm:grid-cols-2">
            <TextField
              label={t('dataManager.smtp.username')}
              placeholder="backup@example.com"
              autoComplete="off"
              value={form.username}
              onChange={(username) => change({ username })}
            />
            <TextField
              label={`${t('dataManager.smtp.password')}${isPasswordKept ? t('dataManager.smtp.passwordSet') : ''}`}
              type="password"
              autoComplete="new-password"
              placeholder={isPasswordKept ? '••••••••' : t('dataManager.smtp.passwordPlaceholder')}
              value={password}
              onChange={setPassword}
            />
            <TextField
              label={t('dataManager.smtp.fromName')}
              placeholder="sorna-note"
              value={form.fromName}
              onChange={(fromName) => change({ fromName })}
            />
            <TextField
              label={t('dataManager.smtp.fromEmail')}
              type="email"
              placeholder="backup@example.com"
              value={form.fromEmail}
              onChange={(fromEmail) => change({ fromEmail })}
            />
          </div>
          <p className="text-sm text-tertiary">{t('dataManager.smtp.passwordHint')}</p>
          <Notice message={message} />
          {/* Saving before the stored settings are loaded would overwrite them. */}
          <Button variant="outline" busy={running !== null} disabled={!isLoaded} onClick={save} className="self-start">
            {t('dataManager.smtp.save')}
          </Button>
          <TestMail runWithSudo={runWithSudo} />
        </>
      )}
    </Foldable>
  )
}

/**
 * Picks the fields that can be changed and trims the texts. `hasPassword`, `updatedAt` and
 * `connection` are left out; callers add a password or the connection where it is needed.
 */
function toSettingsChange(form: SmtpSettings): SmtpSettingsChange {
  const { enabled, port, secure } = form
  return {
    enabled,
    host: form.host.trim(),
    port,
    secure,
    username: form.username.trim(),
    fromName: form.fromName.trim(),
    fromEmail: form.fromEmail.trim(),
  }
}

/** Sends a test mail with the stored settings, not with those in the form. */
function TestMail({ runWithSudo }: { runWithSudo: RunWithSudo }) {
  const { t } = useTranslation()
  const [to, setTo] = useState('')
  // Separate from the panel's own `useServerWork`, so testing and saving each have their busy
  // state and message.
  const { running, message, setMessage, run } = useServerWork<'test'>()

  // The button only requires some input, so the address is checked here. Typing just a space
  // enables the button, but leads to the message about an invalid address and sends nothing.
  const test = async () => {
    const address = to.trim()
    if (!EMAIL_ADDRESS_PATTERN.test(address)) {
      setMessage({ kind: 'error', text: t('dataManager.backup.sendEmailInvalid') })
      return
    }
    // Used in two places: for a thrown error and for a failed test that came back without a text.
    const formatFailure = (error: string) => t('dataManager.smtp.testFailed', { error })
    await run(
      'test',
      async () => {
        // A failed test can arrive as a normal answer with `success` false, not as an exception.
        // The kind of the message therefore has to be chosen from the result.
        const result = await runWithSudo((token) => api.email.testSmtp(address, token))
        if (result === 'cancelled') return null
        // An error text from the server is shown as it is. If there is none, the translated
        // failure message is filled with the plain word 'error'.
        const text = result.success
          ? t('dataManager.smtp.testSuccess', { to: address, resp: result.lastResponse ?? '' })
          : result.error || formatFailure('error')
        return { kind: result.success ? 'success' : 'error', text }
      },
      formatFailure,
    )
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-end gap-2">
        <div className="min-w-0 flex-1">
          <TextField
            label={t('dataManager.smtp.testTitle')}
            type="email"
            placeholder="you@example.com"
            value={to}
            onChange={setTo}
          />
        </div>
        <Button variant="outline" busy={running !== null} disabled={to === ''} onClick={test}>
          {t('dataManager.smtp.testSend')}
        </Button>
      </div>
      <Notice message={message} />
    </div>
  )
}

/**
 * Help for finding the right settings, with an open state of its own inside the panel. It only
 * displays values and doesn't fill in the form. The rows depend on the current language, and the
 * provider's name is the React key, so it must be unique within the list.
 */
function ProviderGuide() {
  const { t, i18n } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Last parts of translation keys, shown in this order. A new entry needs a text under
  // 'dataManager.smtp.guide'.
  const tips = ['tipAuthCode', 'tipFromEqLogin', 'tipPortTls', 'tipAttachmentLimit'] as const
  // Must stay in the order of the cells written out in each row below; otherwise the headings
  // would stand above the wrong values.
  const columns = ['colProvider', 'colHost', 'colPort', 'colTls', 'colPass'] as const
  return (
    <Foldable
      icon={<Info />}
      title={t('dataManager.smtp.guide.title')}
      extra={t('dataManager.smtp.guide.subtitle')}
      open={isOpen}
      onOpenChange={setOpen}
    >
      <p className="text-sm text-tertiary">{t('dataManager.smtp.guide.intro')}</p>
      <div className="overflow-x-auto">
        <table className="w-full text-left text-sm">
          <thead className="text-tertiary">
            <tr>
              {columns.map((column) => (
                <th key={column} className="whitespace-nowrap py-1.5 pr-4 font-normal">
                  {t(`dataManager.smtp.guide.${column}`)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody className="divide-y divide-line">
            {getMailProviders(i18n.language).map(({ name, host, port, tls, password }) => (
              <tr key={name}>
                <td className="py-1.5 pr-4">{name}</td>
                <td className="whitespace-nowrap pr-4 font-mono text-xs">{host}</td>
                <td className="whitespace-nowrap pr-4 font-mono text-xs">{port}</td>
                <td className="pr-4">{t(`dataManager.smtp.guide.${tls}`)}</td>
                <td>{t(`dataManager.smtp.guide.${password}`)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <ul className="list-disc pl-5 text-sm text-tertiary">
        {tips.map((tip) => (
          <li key={tip}>{t(`dataManager.smtp.guide.${tip}`)}</li>
        ))}
      </ul>
    </Foldable>
  )
}
