import { FileCog, KeyRound, MessagesSquare, RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Field, TextField } from '@/ui/Field'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { waitingJobs } from '../useAiStatus'
import {
  EMBEDDING_MODEL_EXAMPLES,
  type EmbeddingSource,
  hasStoredKey,
  mergeEmbeddingModelSuggestions,
} from './embedding'
import { Figure, KeyInput, MessageLine } from './Parts'
import { fill, useEmbeddingSettings } from './useEmbeddingSettings'

type Settings = ReturnType<typeof useEmbeddingSettings>

/** The model that reads the notes for the search by meaning, and how far it has got. */
export function EmbeddingSettingsSection() {
  const settings = useEmbeddingSettings()
  const { text, status, isLoading, isBusy, lacksProfile } = settings
  const isConfigured = status?.index.configured === true
  const warning = settings.isProfileMissing ? text('profileMissingWarning') : status?.embedding?.error
  return (
    <section aria-labelledby="ai-embedding-title">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h3 id="ai-embedding-title" className="font-semibold text-md text-primary">
            {text('title')}
          </h3>
          <p className="mt-0.5 text-sm text-tertiary">{text('description')}</p>
        </div>
        <Badge tone={isConfigured ? 'success' : 'warning'} className="mt-1">
          {text(isConfigured ? 'enabled' : 'disabled')}
        </Badge>
        <Button
          size="sm"
          variant="ghost"
          aria-label={text('refresh')}
          title={text('refresh')}
          icon={<RefreshCw />}
          busy={settings.is('refreshing')}
          disabled={isBusy}
          onClick={settings.refresh}
          className="px-2!"
        >
          <span className="max-lg:hidden">{text('refresh')}</span>
        </Button>
      </div>

      {isLoading ? (
        <div className="grid min-h-40 place-items-center text-tertiary">
          <Spinner label={text('statusLoading')} className="size-5" />
        </div>
      ) : (
        <div className="mt-3 flex flex-col gap-3">
          <SourceChoice settings={settings} />
          {settings.form.source === 'profile' && <ProfileChoice settings={settings} />}
          {settings.form.source === 'custom' && <OwnCredentials settings={settings} />}
          <ModelChoice settings={settings} />
          <IndexFigures settings={settings} />
          {warning && (
            <p role="status" className="rounded-button bg-warning-muted px-3 py-2 text-sm text-warning">
              {warning}
            </p>
          )}
          <div className="flex flex-wrap items-center gap-2">
            <Button busy={settings.is('saving')} disabled={isBusy || lacksProfile} onClick={settings.save}>
              {text(settings.is('saving') ? 'saving' : 'save')}
            </Button>
            <Button
              variant="outline"
              busy={settings.is('rebuilding')}
              disabled={isBusy || !isConfigured}
              onClick={settings.rebuild}
            >
              {text(settings.is('rebuilding') ? 'rebuilding' : 'rebuild')}
            </Button>
            <MessageLine message={settings.message} />
          </div>
        </div>
      )}
    </section>
  )
}

const sources: readonly (readonly [EmbeddingSource, ReactNode])[] = [
  ['chat', <MessagesSquare key="chat" />],
  ['profile', <FileCog key="profile" />],
  ['custom', <KeyRound key="custom" />],
]

function SourceChoice({ settings }: { settings: Settings }) {
  const { text, form, chooseSource } = settings
  return (
    <fieldset>
      <legend className="mb-1 text-secondary">{text('sourceLabel')}</legend>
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
              {text(`${source}Title`)}
            </span>
            <span className="text-sm text-tertiary">{text(`${source}Description`)}</span>
          </button>
        ))}
      </div>
    </fieldset>
  )
}

function ProfileChoice({ settings }: { settings: Settings }) {
  const { text, form, profiles, selectedProfile, isProfileMissing, chooseProfile } = settings
  return (
    <div>
      <Field label={text('profileTitle')}>
        {(id) => (
          <Select
            id={id}
            value={form.profileId}
            onValueChange={chooseProfile}
            options={[
              { value: '', label: text(profiles.length > 0 ? 'selectProfile' : 'noProfiles') },
              ...(isProfileMissing
                ? [{ value: form.profileId, label: `${text('missingProfile')} · ${form.profileId}` }]
                : []),
              ...profiles.map(({ id: value, name, provider }) => ({ value, label: `${name} · ${provider}` })),
            ]}
          />
        )}
      </Field>
      {selectedProfile && (
        <p className="mt-1.5 break-words text-sm text-tertiary">
          {selectedProfile.provider} · {selectedProfile.apiUrl || '—'}
          <br />
          {text('profileSummary')}
        </p>
      )}
    </div>
  )
}

function OwnCredentials({ settings }: { settings: Settings }) {
  const { text, form, change } = settings
  return (
    <div className="grid grid-cols-2 gap-3 max-sm:grid-cols-1">
      <TextField
        label={text('embeddingUrl')}
        value={form.url}
        onChange={(url) => change({ url })}
        inputMode="url"
        spellCheck={false}
        placeholder={text('urlPlaceholder')}
      />
      <Field label={text('embeddingKey')}>
        {(id) => (
          <KeyInput
            id={id}
            value={form.key}
            onChange={(event) => change({ key: event.target.value })}
            placeholder={text(hasStoredKey(form) ? 'savedKey' : 'keyPlaceholder')}
          />
        )}
      </Field>
    </div>
  )
}

const suggestionsId = 'sorna-embedding-model-suggestions'

function ModelChoice({ settings }: { settings: Settings }) {
  const { text, form, change, models, testResult, isBusy, isProfileMissing } = settings
  const isTrying = settings.is('discovering') || settings.is('testing')
  return (
    <div className="flex flex-col gap-2">
      <TextField
        label={text('embeddingModel')}
        value={form.model}
        onChange={(model) => change({ model })}
        list={suggestionsId}
        spellCheck={false}
        placeholder={text('modelPlaceholder')}
      />
      <datalist id={suggestionsId}>
        {mergeEmbeddingModelSuggestions(EMBEDDING_MODEL_EXAMPLES, models).map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </datalist>
      <p className="flex flex-wrap items-center gap-1.5 text-sm text-tertiary">
        {text('examples')}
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
          busy={settings.is('discovering')}
          disabled={isTrying || isBusy || isProfileMissing}
          onClick={settings.discover}
        >
          {text(settings.is('discovering') ? 'discoveringModels' : 'discoverModels')}
        </Button>
        <Button
          size="sm"
          variant="outline"
          busy={settings.is('testing')}
          disabled={isTrying || isBusy || isProfileMissing || !form.model.trim()}
          onClick={settings.test}
        >
          {text(settings.is('testing') ? 'testingModel' : 'testModel')}
        </Button>
        {models.length > 0 && (
          <Select
            aria-label={text('discoveredModels')}
            value=""
            onValueChange={(model) => model && change({ model })}
            className="h-7! w-auto! max-w-70"
            options={[
              { value: '', label: `${text('discoveredModels')} · ${models.length}` },
              ...models.map(({ id, name, recommended }) => ({
                value: id,
                label: recommended ? `★ ${name || id} · ${text('recommended')}` : name || id,
              })),
            ]}
          />
        )}
      </div>
      {testResult && (
        <p className="text-sm text-success">
          {testResult.dimension} {text('dimension')} · {testResult.durationMs} ms · {testResult.provider}
        </p>
      )}
    </div>
  )
}

const hintId = 'embedding-index-task-help'

function IndexFigures({ settings }: { settings: Settings }) {
  const { text, status } = settings
  const index = status?.index
  const isBlocked = index !== undefined && !index.configured && waitingJobs(status) > 0
  return (
    <div>
      <div className="grid grid-cols-[1fr_1fr_2fr] gap-2 max-sm:grid-cols-2">
        <Figure label={text('notes')}>{index ? `${index.indexedNotes}/${index.totalNotes}` : '—'}</Figure>
        <Figure label={text('attachments')}>
          {index ? `${index.indexedAttachments}/${index.totalAttachments}` : '—'}
        </Figure>
        <Figure
          label={text('jobs')}
          role="group"
          title={text('jobsHelp')}
          aria-label={text('jobsLabel') + text('jobsHelp')}
          aria-describedby={hintId}
          data-embedding-index-task-card=""
          className="max-sm:col-span-2"
        >
          {index ? fill(text('jobCounts'), { ...index }) : text('statusLoading')}
        </Figure>
      </div>
      <p id={hintId} data-embedding-index-task-help="" className="mt-1.5 text-tertiary text-xs">
        {text(isBlocked ? 'jobsBlocked' : 'jobsHelp')}
      </p>
    </div>
  )
}
