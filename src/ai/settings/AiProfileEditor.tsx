/*
 * Draws the editor for AI connection profiles: a list to pick or start one, beside a form to edit,
 * test, save, activate or delete it. AiProfileEditor calls useProfileEditor once and hands the
 * same editor object to the list, the form and the model field, so a choice in the list is what
 * the form shows next. The parts keep no state of their own. They send edits back as partial
 * patches through change, or call one of the editor's actions.
 */
import clsx from 'clsx'
import { Check, ChevronDown, Plus, RefreshCw } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Field, TextField } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Menu, MenuRadioGroup, MenuRadioItem } from '@/ui/Menu'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { KeyInput, MessageLine } from './Parts'
import { AI_PROVIDER_PRESETS } from './providerPresets'
import { type ProfileEditor, useProfileEditor } from './useProfileEditor'
import '../texts'

export function AiProfileEditor() {
  const { t } = useTranslation()
  const editor = useProfileEditor()
  // While this holds, neither the list nor the form is mounted, so nothing can be edited before
  // the profiles are there. A message that arrives in this state takes the place of the spinner,
  // so that a reported problem does not look like an endless load.
  const { isLoading } = editor
  return (
    <section aria-labelledby="ai-profiles-title">
      <h3 id="ai-profiles-title" className="font-semibold text-md text-primary">
        {t('aiProfile.title')}
      </h3>
      <p className="mt-0.5 text-sm text-tertiary">{t('aiProfile.description')}</p>
      {isLoading ? (
        <div className="grid min-h-80 place-items-center text-tertiary">
          {editor.message ? (
            <MessageLine message={editor.message} />
          ) : (
            <Spinner label={t('aiProfile.loading')} className="size-5" />
          )}
        </div>
      ) : (
        <div className="mt-3 flex gap-5 max-lg:flex-col">
          <ProfileList editor={editor} />
          <ProfileForm editor={editor} />
        </div>
      )}
    </section>
  )
}

/**
 * A selectedId of null stands for the unsaved draft: no stored profile is pressed then, but the
 * dashed entry is. That entry calls startNew only while a stored profile is selected, so a click
 * on the draft that is already open does not start it again.
 */
function ProfileList({ editor }: { editor: ProfileEditor }) {
  const { t } = useTranslation()
  // Selected and active are separate: with selectedId 'b' and activeProfileId 'a', the row of b is
  // highlighted while the check mark stays at a. hasNewDraft is separate too, so the draft keeps
  // its row while a stored profile is being looked at. A profile without a model shows its
  // provider in the second line.
  const { profiles, activeProfileId, selectedId, select, startNew, hasNewDraft } = editor
  return (
    <div className="shrink-0 lg:w-50">
      <div className="mb-1 flex items-center justify-between">
        <h4 className="ui-caption">{t('aiProfile.profiles')}</h4>
        <IconButton label={t('aiProfile.newProfile')} onClick={startNew}>
          <Plus />
        </IconButton>
      </div>
      <ul className="flex max-h-[430px] flex-col gap-0.5 overflow-y-auto">
        {profiles.map((profile) => (
          <li key={profile.id}>
            <button
              type="button"
              aria-pressed={profile.id === selectedId}
              onClick={() => select(profile)}
              className="flex w-full items-center gap-2 rounded-button px-2.5 py-1.5 text-left -outline-offset-2 hover:bg-hover aria-pressed:bg-active"
            >
              <span className="min-w-0 flex-1">
                <span className="block truncate font-medium text-primary">{profile.name}</span>
                <span className="block truncate text-tertiary text-xs">{profile.model || profile.provider}</span>
              </span>
              {profile.id === activeProfileId && (
                <Check role="img" aria-label={t('aiProfile.active')} className="size-3.5 shrink-0 text-success" />
              )}
            </button>
          </li>
        ))}
        {hasNewDraft && (
          <li>
            <button
              type="button"
              aria-pressed={selectedId === null}
              onClick={() => selectedId !== null && startNew()}
              className="w-full rounded-button border border-line-strong border-dashed px-2.5 py-2 text-left text-tertiary -outline-offset-2 hover:bg-hover aria-pressed:bg-active"
            >
              {t('aiProfile.unsaved')}
            </button>
          </li>
        )}
      </ul>
    </div>
  )
}

/**
 * The fields are controlled by form and patch one property each. The provider is the exception:
 * its select shows preset.id and goes through editor.chooseProvider. The key field is there only
 * for presets that need a key, and with keepsKey its placeholder says that one is configured, so
 * an empty field is not taken for a missing key.
 */
function ProfileForm({ editor }: { editor: ProfileEditor }) {
  const { t } = useTranslation()
  const { form, change, preset, selected, activeProfileId, busy, message } = editor
  // busy names one action, which lets a button show its own progress, while this flag locks
  // saving, testing, discarding and deleting together. The test also needs an address: one of only
  // spaces is trimmed to nothing and keeps the button disabled.
  const isSavingOrTesting = busy === 'saving' || busy === 'testing'
  // Without a selected profile this compares undefined, so the result means nothing on its own.
  // The JSX therefore checks selected as well, and a stored profile gets either the active badge
  // or the button to activate it.
  const isActive = selected?.id === activeProfileId
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page, and the unsaved
        // input would be lost.
        event.preventDefault()
        // The submit handler checks for itself instead of relying on the disabled state of the
        // button. The result of save is not awaited here; progress and outcome come back through
        // busy and message.
        if (!isSavingOrTesting) void editor.save()
      }}
      className="flex min-w-0 flex-1 flex-col gap-3"
    >
      <div className="grid grid-cols-2 gap-3 max-sm:grid-cols-1">
        <TextField label={t('aiProfile.profileName')} value={form.name} onChange={(name) => change({ name })} />
        <Field label={t('aiProfile.provider')}>
          {(id) => (
            <Select
              id={id}
              value={preset.id}
              options={AI_PROVIDER_PRESETS.map((one) => ({ value: one.id, label: t(one.name) }))}
              onValueChange={editor.chooseProvider}
            />
          )}
        </Field>
      </div>
      <p className="flex flex-wrap items-center gap-2 text-sm text-tertiary">
        <Badge tone={preset.tone}>{t(preset.name)}</Badge>
        {t(preset.description)}
        {selected && isActive && <Badge tone="success">{t('aiProfile.active')}</Badge>}
      </p>
      <TextField
        label={t('aiProfile.apiUrl')}
        value={form.apiUrl}
        inputMode="url"
        spellCheck={false}
        placeholder="https://api.example.com/v1"
        onChange={(apiUrl) => change({ apiUrl })}
      />
      {preset.needsKey && (
        <Field label={t('aiProfile.apiKey')}>
          {(id) => (
            <KeyInput
              id={id}
              value={form.apiKey}
              onChange={(event) => change({ apiKey: event.target.value })}
              placeholder={editor.keepsKey ? t('aiProfile.keyConfigured') : 'sk-…'}
            />
          )}
        </Field>
      )}
      <ModelField editor={editor} />
      <div className="mt-1 flex flex-wrap items-center gap-2">
        <Button type="submit" busy={busy === 'saving'} disabled={isSavingOrTesting}>
          {t('aiProfile.save')}
        </Button>
        <Button
          variant="outline"
          busy={busy === 'testing'}
          disabled={isSavingOrTesting || !form.apiUrl.trim()}
          onClick={editor.test}
        >
          {t('aiProfile.test')}
        </Button>
        {selected && !isActive && (
          <Button
            variant="outline"
            busy={busy === 'activating'}
            disabled={busy === 'testing'}
            onClick={editor.activate}
          >
            {t('aiProfile.activate')}
          </Button>
        )}
        {editor.hasUnsavedChanges && (
          <Button variant="ghost" disabled={isSavingOrTesting} onClick={editor.discardChanges}>
            {t('aiProfile.giveUp')}
          </Button>
        )}
        {selected && (
          <Button variant="ghost" disabled={isSavingOrTesting} onClick={editor.remove} className="text-danger">
            {t('common.delete')}
          </Button>
        )}
        <MessageLine message={message} />
      </div>
    </form>
  )
}

/**
 * The model is free text, and the menu is an extra that appears once discovery has found models,
 * so an unlisted model can still be typed. Typing and picking both write form.model, and the menu
 * marks an entry when the text equals its id. The padding on the right keeps long text clear of
 * the menu button.
 */
function ModelField({ editor }: { editor: ProfileEditor }) {
  const { t } = useTranslation()
  const { form, change, preset, discovery } = editor
  // The status line shows the first that applies: the fetching text, the hint, then the general
  // text. A hint left from an earlier fetch is therefore hidden during a new one, and its warning
  // colour with it. With hint 'x', the line reads 'x' in the warning colour when idle, but the
  // fetching text in the quiet colour while isLoading is true.
  const { models, hint, isLoading } = discovery
  return (
    <div className="relative">
      <Field label={t('aiProfile.model')}>
        {(id) => (
          <div className="relative">
            <Input
              id={id}
              value={form.model}
              placeholder={preset.defaultModel || t('aiProfile.customModel')}
              autoCapitalize="none"
              spellCheck={false}
              onChange={(event) => change({ model: event.target.value })}
              className={clsx(models.length > 0 && 'pr-9')}
            />
            {models.length > 0 && (
              <Menu
                align="end"
                trigger={
                  <IconButton label={t('aiProfile.chooseModel')} className="absolute top-1.25 right-1.25">
                    <ChevronDown />
                  </IconButton>
                }
                className="max-h-60!"
              >
                <MenuRadioGroup value={form.model} onValueChange={(model) => change({ model })}>
                  {models.map((model) => (
                    <MenuRadioItem key={model.id} value={model.id}>
                      {model.name || model.id}
                    </MenuRadioItem>
                  ))}
                </MenuRadioGroup>
              </Menu>
            )}
          </div>
        )}
      </Field>
      <Button
        size="sm"
        variant="ghost"
        icon={<RefreshCw className="size-3!" />}
        busy={isLoading}
        disabled={!form.apiUrl.trim()}
        onClick={discovery.refresh}
        className="absolute! -top-1 right-0 h-6! px-1.5!"
      >
        {t('aiProfile.fetchModels')}
      </Button>
      <p
        role="status"
        className={clsx('mt-1 break-words text-sm', hint && !isLoading ? 'text-warning' : 'text-tertiary')}
      >
        {isLoading ? t('aiProfile.fetching') : hint || t('aiProfile.autoModels')}
      </p>
    </div>
  )
}
