/*
 * Draws the settings for the embedding model and the state of its index. The section calls
 * useEmbeddingSettings once and passes the resulting object to its parts, which read the form from
 * it and write back through change, chooseSource and chooseProfile. The chosen source decides
 * whether the profile select, the fields for own credentials or neither is shown above the model.
 * Server actions share isBusy as a lock, while isRunning tells which of them should show progress.
 */
import { FileCog, KeyRound, MessagesSquare, RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Field, TextField, WarningLine } from '@/ui/Field'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { countWaitingJobs } from '../useAiStatus'
import {
  EMBEDDING_MODEL_EXAMPLES,
  type EmbeddingSource,
  hasStoredKey,
  mergeEmbeddingModelSuggestions,
} from './embedding'
import { KeyInput, MessageLine, Stat } from './Parts'
import { openaiUrl } from './providerPresets'
import { type EmbeddingSettings, useEmbeddingSettings } from './useEmbeddingSettings'
import '../texts'

/**
 * The order here is the order of the buttons. Each source name is also part of two text keys, as
 * 'chat' leads to aiEmbedding.chatTitle and aiEmbedding.chatDescription, so a new source needs
 * both texts. The icons are created once and reused by later renders.
 */
const sources: readonly (readonly [EmbeddingSource, ReactNode])[] = [
  ['chat', <MessagesSquare key="chat" />],
  ['profile', <FileCog key="profile" />],
  ['custom', <KeyRound key="custom" />],
]

/**
 * Joins the model field to its datalist. An id must be unique in the page, so this one fits a
 * single section at a time.
 */
const suggestionsId = 'sorna-embedding-model-suggestions'
/**
 * Joins the jobs card to the help line below it, which screen readers then read as the description
 * of the card.
 */
const hintId = 'embedding-index-task-help'

/** Settings of the embedding model for semantic search, and the state of its index. */
export function EmbeddingSettingsSection() {
  const { t } = useTranslation()
  const settings = useEmbeddingSettings()
  // isLoading replaces the whole form, and a message that arrives meanwhile is shown instead of
  // the spinner. lacksProfile blocks saving alone; the other actions have conditions of their own.
  const { status, isLoading, isBusy, lacksProfile } = settings
  // Read from the loaded status and not from the form, so edits that are not saved change neither
  // the badge nor the rebuild button. Without a status it is false, and a rebuild cannot be
  // started.
  const isConfigured = !!status?.index.configured
  // There is room for one warning. A missing profile comes first, and an embedding error from the
  // status is shown only when the profile is not the problem.
  const warning = settings.isProfileMissing ? t('aiEmbedding.profileMissingWarning') : status?.embedding?.error
  return (
    <section aria-labelledby="ai-embedding-title">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h3 id="ai-embedding-title" className="font-semibold text-md text-primary">
            {t('aiEmbedding.title')}
          </h3>
          <p className="mt-0.5 text-sm text-tertiary">{t('aiEmbedding.description')}</p>
        </div>
        <Badge tone={isConfigured ? 'success' : 'warning'} className="mt-1">
          {t(isConfigured ? 'aiEmbedding.enabled' : 'aiEmbedding.disabled')}
        </Badge>
        <Button
          size="sm"
          variant="ghost"
          aria-label={t('aiEmbedding.refresh')}
          title={t('aiEmbedding.refresh')}
          icon={<RefreshCw />}
          busy={settings.isRunning('refreshing')}
          disabled={isBusy}
          onClick={settings.refresh}
          className="px-2!"
        >
          <span className="max-lg:hidden">{t('aiEmbedding.refresh')}</span>
        </Button>
      </div>

      {isLoading ? (
        <div className="grid min-h-40 place-items-center text-tertiary">
          {settings.message ? (
            <MessageLine message={settings.message} />
          ) : (
            <Spinner label={t('aiEmbedding.statusLoading')} className="size-5" />
          )}
        </div>
      ) : (
        <div className="mt-3 flex flex-col gap-3">
          <SourceChoice settings={settings} />
          {settings.form.source === 'profile' && <ProfileChoice settings={settings} />}
          {settings.form.source === 'custom' && <CustomCredentials settings={settings} />}
          <ModelChoice settings={settings} />
          <IndexStatus settings={settings} />
          {warning && <WarningLine role="status">{warning}</WarningLine>}
          <div className="flex flex-wrap items-center gap-2">
            <Button busy={settings.isRunning('saving')} disabled={isBusy || lacksProfile} onClick={settings.save}>
              {t(settings.isRunning('saving') ? 'aiEmbedding.saving' : 'aiEmbedding.save')}
            </Button>
            <Button
              variant="outline"
              busy={settings.isRunning('rebuilding')}
              disabled={isBusy || !isConfigured}
              onClick={settings.rebuild}
            >
              {t(settings.isRunning('rebuilding') ? 'aiEmbedding.rebuilding' : 'aiEmbedding.rebuild')}
            </Button>
            {settings.hasUnsavedChanges && (
              <Button variant="ghost" disabled={isBusy} onClick={settings.discardChanges}>
                {t('aiProfile.giveUp')}
              </Button>
            )}
            <MessageLine message={settings.message} />
          </div>
        </div>
      )}
    </section>
  )
}

/**
 * The three buttons act as one choice: aria-pressed is true for the source in the form, and the
 * same attribute drives the highlight, so what is seen and what is read out cannot differ. A click
 * goes through chooseSource and not through the general change.
 */
function SourceChoice({ settings }: { settings: EmbeddingSettings }) {
  const { t } = useTranslation()
  const { form, chooseSource } = settings
  return (
    <fieldset>
      <legend className="mb-1 text-secondary">{t('aiEmbedding.sourceLabel')}</legend>
      <div className="grid grid-cols-3 gap-2 max-sm:grid-cols-1">
        {sources.map(([source, icon]) => (
          <button
            key={source}
            type="button"
            aria-pressed={form.source === source}
            onClick={() => chooseSource(source)}
            className="flex flex-col gap-0.5 rounded-card border border-line px-3 py-2.5 text-left hover:bg-hover aria-pressed:border-accent aria-pressed:bg-accent-muted [&_svg]:size-4"
          >
            <span className="flex items-center gap-2 font-medium text-primary">
              {icon}
              {t(`aiEmbedding.${source}Title`)}
            </span>
            <span className="text-sm text-tertiary">{t(`aiEmbedding.${source}Description`)}</span>
          </button>
        ))}
      </div>
    </fieldset>
  )
}

/**
 * Lets the embedding use the connection of a stored profile. The summary below the select needs
 * selectedProfile, so it is left out while none is found, and a profile without an address shows a
 * dash.
 */
function ProfileChoice({ settings }: { settings: EmbeddingSettings }) {
  const { t } = useTranslation()
  // A missing profile still gets an option, because the select needs an entry that matches
  // form.profileId to show what is set. With profiles a and b and a form that points to 'c', the
  // options are the prompt, c marked as missing, a and b. The prompt has another text when there
  // are no profiles to choose from.
  const { form, profiles, selectedProfile, isProfileMissing, chooseProfile } = settings
  return (
    <div>
      <Field label={t('aiEmbedding.profileTitle')}>
        {(id) => (
          <Select
            id={id}
            value={form.profileId}
            options={[
              { value: '', label: t(profiles.length > 0 ? 'aiEmbedding.selectProfile' : 'aiEmbedding.noProfiles') },
              ...(isProfileMissing
                ? [{ value: form.profileId, label: `${t('aiEmbedding.missingProfile')} · ${form.profileId}` }]
                : []),
              ...profiles.map(({ id: value, name, provider }) => ({ value, label: `${name} · ${provider}` })),
            ]}
            onValueChange={chooseProfile}
          />
        )}
      </Field>
      {selectedProfile && (
        <p className="mt-1.5 break-words text-sm text-tertiary">
          {selectedProfile.provider} · {selectedProfile.apiUrl || '—'}
          <br />
          {t('aiEmbedding.profileSummary')}
        </p>
      )}
    </div>
  )
}

/**
 * Shown for the custom source, with an address and a key that belong to the embedding alone. The
 * placeholder of the key field depends on hasStoredKey, so that a user can tell a saved key from
 * one that was not entered yet.
 */
function CustomCredentials({ settings }: { settings: EmbeddingSettings }) {
  const { t } = useTranslation()
  // change takes a patch with just the edited property, so typing an address does not touch the
  // key.
  const { form, change } = settings
  return (
    <div className="grid grid-cols-2 gap-3 max-sm:grid-cols-1">
      <TextField
        label={t('aiEmbedding.embeddingUrl')}
        value={form.url}
        inputMode="url"
        spellCheck={false}
        placeholder={t('aiEmbedding.urlPlaceholder', { most: openaiUrl })}
        onChange={(url) => change({ url })}
      />
      <Field label={t('aiEmbedding.embeddingKey')}>
        {(id) => (
          <KeyInput
            id={id}
            value={form.key}
            onChange={(event) => change({ key: event.target.value })}
            placeholder={t(hasStoredKey(form) ? 'aiEmbedding.savedKey' : 'aiEmbedding.keyPlaceholder')}
          />
        )}
      </Field>
    </div>
  )
}

/**
 * There are four ways to set the model: typing, the suggestions of the datalist, the example
 * buttons and the select of discovered models. All of them write form.model, so the last one used
 * wins. The datalist only suggests, and a model outside of it is accepted as well.
 */
function ModelChoice({ settings }: { settings: EmbeddingSettings }) {
  const { t } = useTranslation()
  // models feeds both the suggestions, where it is merged with the examples, and the select, which
  // appears once there is at least one. That select works like a menu: its value stays fixed, its
  // first entry carries the count, and its handler ignores a falsy choice. A model without a name
  // is listed by its id, and a recommended one gets a star.
  const { form, change, models, testResult, isBusy, isProfileMissing } = settings
  // Discovery and test lock each other, so neither starts while the other runs. Both also need a
  // profile that exists if one is set, and the test needs a model name that is more than spaces.
  const isCheckingModel = settings.isRunning('discovering') || settings.isRunning('testing')
  return (
    <div className="flex flex-col gap-2">
      <TextField
        label={t('aiEmbedding.embeddingModel')}
        value={form.model}
        list={suggestionsId}
        spellCheck={false}
        placeholder={t('aiEmbedding.modelPlaceholder')}
        onChange={(model) => change({ model })}
      />
      <datalist id={suggestionsId}>
        {mergeEmbeddingModelSuggestions(EMBEDDING_MODEL_EXAMPLES, models).map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </datalist>
      <p className="flex flex-wrap items-center gap-1.5 text-sm text-tertiary">
        {t('aiEmbedding.examples')}
        {EMBEDDING_MODEL_EXAMPLES.map((model) => (
          <button
            key={model}
            type="button"
            onClick={() => change({ model })}
            className="rounded-full border border-line px-2 py-0.5 text-secondary hover:bg-hover"
          >
            {model}
          </button>
        ))}
      </p>
      <div className="flex flex-wrap items-center gap-2">
        <Button
          size="sm"
          variant="outline"
          busy={settings.isRunning('discovering')}
          disabled={isCheckingModel || isBusy || isProfileMissing}
          onClick={settings.discover}
        >
          {t(settings.isRunning('discovering') ? 'aiEmbedding.discoveringModels' : 'aiEmbedding.discoverModels')}
        </Button>
        <Button
          size="sm"
          variant="outline"
          busy={settings.isRunning('testing')}
          disabled={isCheckingModel || isBusy || isProfileMissing || !form.model.trim()}
          onClick={settings.test}
        >
          {t(settings.isRunning('testing') ? 'aiEmbedding.testingModel' : 'aiEmbedding.testModel')}
        </Button>
        {models.length > 0 && (
          <Select
            aria-label={t('aiEmbedding.discoveredModels')}
            value=""
            options={[
              { value: '', label: `${t('aiEmbedding.discoveredModels')} · ${models.length}` },
              ...models.map(({ id, name, recommended }) => ({
                value: id,
                label: recommended ? `★ ${name || id} · ${t('aiEmbedding.recommended')}` : name || id,
              })),
            ]}
            onValueChange={(model) => model && change({ model })}
            className="h-7! w-auto! max-w-70"
          />
        )}
      </div>
      {testResult && (
        <p className="text-sm text-success">
          {testResult.dimension} {t('aiEmbedding.dimension')} · {testResult.durationMs} ms · {testResult.provider}
        </p>
      )}
    </div>
  )
}

/**
 * Shows how far the index has come. Without a status, the counts of notes and attachments are
 * dashes and the jobs card shows the loading text, so missing data is not mistaken for 0 of 0.
 */
function IndexStatus({ settings }: { settings: EmbeddingSettings }) {
  const { t } = useTranslation()
  const { status } = settings
  const index = status?.index
  // Jobs that wait while nothing is configured need another explanation than jobs in progress.
  // With 5 waiting jobs and configured false, the line below reads jobsBlocked; with configured
  // true, or with no waiting jobs, it is the usual help. The check for undefined keeps the blocked
  // text away until there is an index state to judge.
  const isBlocked = index !== undefined && !index.configured && countWaitingJobs(status) > 0
  return (
    <div>
      <div className="grid grid-cols-[1fr_1fr_2fr] gap-2 max-sm:grid-cols-2">
        <Stat label={t('aiEmbedding.notes')}>{index ? `${index.indexedNotes}/${index.totalNotes}` : '—'}</Stat>
        <Stat label={t('aiEmbedding.attachments')}>
          {index ? `${index.indexedAttachments}/${index.totalAttachments}` : '—'}
        </Stat>
        <Stat
          label={t('aiEmbedding.jobs')}
          role="group"
          title={t('aiEmbedding.jobsHelp')}
          aria-label={t('aiEmbedding.jobsLabel') + t('aiEmbedding.jobsHelp')}
          aria-describedby={hintId}
          data-embedding-index-task-card
          className="max-sm:col-span-2"
        >
          {index ? t('aiEmbedding.jobCounts', { ...index }) : t('aiEmbedding.statusLoading')}
        </Stat>
      </div>
      <p id={hintId} data-embedding-index-task-help className="mt-1.5 text-tertiary text-xs">
        {t(isBlocked ? 'aiEmbedding.jobsBlocked' : 'aiEmbedding.jobsHelp')}
      </p>
    </div>
  )
}
