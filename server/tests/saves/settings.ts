/*
 * Sets up competing saves for AI, personal, account, site, backup, mail, storage and workspace
 * settings. The set-ups first store a known state, so that base matches what the server holds, and
 * then return two forms that differ from it in different places. Settings of the whole site are
 * saved and read as admin, personal ones as ann or ben. Where a key or password is involved, the
 * result only tells whether one is set, so the expected fields have other names than the ones
 * sent.
 */
import type { AiProfile, SiteSettings, UserPreferences } from '@/api/records'
import type {
  AttachmentStorageConfig,
  AutoBackupSettings,
  BackupStatus,
  SmtpSettings,
  WebDavConfig,
} from '@/api/routes/admin'
import type { AiConversation, AiPrompt, AiSettings } from '@/api/routes/ai'
import { defaultAdminPassword } from '../../services'
import type { TestClient } from '../testServer'
import type { Saves } from './save'

/**
 * Unwraps the body of an answer. The type parameter is only a promise by the caller, as nothing
 * checks the answer at run time.
 */
async function readAs<T>(client: TestClient, path: string): Promise<T> {
  return (await client.ask<T>(path)).body
}

/**
 * Creates a workspace and returns its id only. The workspace test repeats these same values as its
 * base, so change them in both places.
 */
async function newWorkspace(owner: TestClient): Promise<string> {
  const body = { name: 'Garden', description: 'Beds', icon: '🌱' }
  return (await owner.ask<{ id: string }>('/workspaces', { method: 'POST', body })).body.id
}

export const settingSaves: Saves = {
  'POST /ai/chat-history': {
    clientFunction: 'useAnswers',
    async setUp({ ann }) {
      const { body } = await ann.ask<{ conversation: AiConversation }>('/ai/conversations', {
        method: 'POST',
        body: {},
      })
      const conversationId = body.conversation.id
      const path = '/ai/chat-history'
      // The role follows from the first letter of the id: "a-9" becomes an assistant message and
      // "u-2" one of the user. The id doubles as content, so the messages are easy to tell apart.
      const messageBody = (id: string) => ({
        id,
        conversationId,
        role: id.startsWith('a') ? 'assistant' : 'user',
        content: id,
      })
      // Saved one after the other, because the expected result depends on u-1 coming before a-1.
      for (const id of ['u-1', 'a-1']) await ann.ask(path, { method: 'POST', body: messageBody(id) })
      // Mine replaces the answer a-1 with a-9, while theirs adds u-2. If theirs is saved first,
      // the list is u-1, a-1, u-2 when the replacement arrives, and u-2 must survive although it
      // comes after the replaced message. Base therefore names a-1 as the message that mine knew
      // of.
      return {
        path,
        base: { messages: ['a-1'] },
        mine: { ...messageBody('a-9'), replaceFrom: 'a-1' },
        theirs: messageBody('u-2'),
        read: () => readAs(ann, `${path}?conversationId=${conversationId}`),
        merged: { messages: [{ id: 'u-1' }, { id: 'a-9' }, { id: 'u-2' }] },
      }
    },
  },
  'PATCH /ai/conversations/:id': 'a name',
  'PUT /ai/prompts/:id': {
    clientFunction: 'CustomInstruction',
    async setUp({ ann }) {
      const base = { name: 'Letter', prompt: 'Write a letter' }
      const { body } = await ann.ask<AiPrompt>('/ai/prompts', { method: 'POST', body: base })
      // The prompt text merges by words: mine inserts "kind", theirs appends "in French", and the
      // result has both. The name changes in mine only.
      return {
        path: `/ai/prompts/${body.id}`,
        base,
        mine: { name: 'Kind letter', prompt: 'Write a kind letter' },
        theirs: { ...base, prompt: 'Write a letter in French' },
        // Takes the first prompt without comparing ids, so this relies on the new prompt being
        // first in ann's list.
        read: async () => (await ann.ask<{ items: AiPrompt[] }>('/ai/prompts')).body.items[0],
        merged: { name: 'Kind letter', prompt: 'Write a kind letter in French' },
      }
    },
  },
  'PUT /ai/settings': {
    clientFunction: 'buildEmbeddingSettingsUpdate',
    async setUp({ ann }) {
      const path = '/ai/settings'
      const form = {
        ai_embedding_profile_id: '',
        ai_embedding_url: '',
        ai_embedding_model: '',
        ai_embedding_key: '',
      }
      // The answer to this save also supplies the connection value that base needs, so no separate
      // read follows.
      const { body } = await ann.ask<AiSettings>(path, { method: 'PUT', body: form })
      // Only base carries connection; the two forms leave it out. Mine sends the URL and key
      // fields as they were, so saving it last must not undo the ones that theirs has set.
      return {
        path,
        base: { ...form, connection: body.connection },
        mine: { ...form, ai_embedding_model: 'small' },
        theirs: { ...form, ai_embedding_url: 'https://one.example/v1', ai_embedding_key: 'sk-theirs' },
        read: () => readAs<AiSettings>(ann, path),
        merged: {
          ai_embedding_model: 'small',
          ai_embedding_url: 'https://one.example/v1',
          ai_embedding_key_set: true,
        },
      }
    },
  },
  'PUT /user-preferences/ai-profiles/:id': {
    clientFunction: 'useProfileEditor',
    async setUp({ ann }) {
      const form = { name: 'AI', provider: 'openai', apiUrl: 'https://one.example/v1', apiKey: '', model: 'small' }
      const path = '/user-preferences/ai-profiles'
      const { body } = await ann.ask<{ profile: AiProfile }>(path, { method: 'POST', body: form })
      // Both values come from the created profile: id builds the path and finds the profile again,
      // and connection goes into base.
      const { id, connection } = body.profile
      // Mine changes the name and model, theirs only the key. The key is never expected back, so
      // apiKeySet stands for it in the result.
      return {
        path: `${path}/${id}`,
        base: { ...form, connection },
        mine: { ...form, name: 'At work', model: 'large' },
        theirs: { ...form, apiKey: 'sk-theirs' },
        read: async () =>
          (await readAs<{ profiles: AiProfile[] }>(ann, path)).profiles.find((profile) => profile.id === id),
        merged: { name: 'At work', model: 'large', apiKeySet: true },
      }
    },
  },
  'PUT /user-preferences/ai-profiles/:id/activate': 'which one is used',
  'PUT /user-preferences/ai-reliable/config-enabled': 'whether it is on',
  'PUT /user-preferences': {
    clientFunction: 'createPreferencesStore',
    async setUp({ ann }) {
      // Using satisfies checks the names and values against UserPreferences, yet keeps the type of
      // base to these two fields.
      const base = { enableNoteTabs: false, codeBlockTheme: 'nord' } satisfies Partial<UserPreferences>
      // Stores both values first, because a preference left over from elsewhere would make base
      // untrue and turn an untouched field into a change.
      await ann.ask('/user-preferences', { method: 'PUT', body: base })
      return {
        path: '/user-preferences',
        base,
        mine: { ...base, enableNoteTabs: true },
        theirs: { ...base, codeBlockTheme: 'monokai' },
        read: () => readAs(ann, '/user-preferences'),
        merged: { enableNoteTabs: true, codeBlockTheme: 'monokai' },
      }
    },
  },
  'PUT /settings': {
    clientFunction: 'SiteConfigProvider',
    async setUp({ admin }) {
      const base = { site_title: 'Home', site_favicon: '' }
      await admin.ask('/settings', { method: 'PUT', body: base })
      // Shared by theirs and the expected result, so the picture has to come back exactly as it
      // was sent.
      const picture = 'data:image/png;base64,AA'
      return {
        client: admin,
        path: '/settings',
        base,
        mine: { ...base, site_title: 'Garden' },
        theirs: { ...base, site_favicon: picture },
        read: () => readAs<SiteSettings>(admin, '/settings'),
        merged: { site_title: 'Garden', site_favicon: picture },
      }
    },
  },
  'PUT /auth/register/config': 'whether people may register',
  'POST /auth/change-password': {
    clientFunction: 'readAccountChange',
    async setUp({ ben }) {
      const currentPassword = 'secret-password'
      // Null stands for a field that the user leaves alone. Mine has a null newDisplayName and
      // theirs a null newEmail, and neither may clear what the other one saved.
      const base = { newEmail: null, newDisplayName: null }
      await ben.ask('/auth/change-password', { method: 'POST', body: { currentPassword, ...base } })
      // Both forms repeat the current password, which is not part of base because it is no change.
      // The fields sent as newEmail and newDisplayName are read back from the account as email and
      // displayName.
      return {
        client: ben,
        path: '/auth/change-password',
        base,
        mine: { currentPassword, ...base, newEmail: 'ben@example.com' },
        theirs: { currentPassword, ...base, newDisplayName: 'Ben' },
        read: () => readAs(ben, '/me'),
        merged: { email: 'ben@example.com', displayName: 'Ben' },
      }
    },
  },
  'PATCH /users/:id': {
    clientFunction: 'userChange',
    async setUp({ admin }) {
      // The time in the username keeps it from clashing with a user that an earlier run created.
      const base = { username: `mira${Date.now()}`, displayName: null, role: 'user', personalExportEnabled: true }
      // The password is needed only to create the user, so it stays out of base and of both forms.
      const body = { ...base, password: defaultAdminPassword }
      const { id } = (await admin.ask<{ id: string }>('/users', { method: 'POST', body })).body
      // Mine gives a name and a higher role while theirs takes away the export. Saving mine last
      // must not turn the export on again, although its form still says true.
      return {
        client: admin,
        path: `/users/${id}`,
        base,
        mine: { ...base, displayName: 'Mira', role: 'admin' },
        theirs: { ...base, personalExportEnabled: false },
        read: async () => (await readAs<{ id: string }[]>(admin, '/users')).find((user) => user.id === id),
        merged: { displayName: 'Mira', role: 'admin', personalExportEnabled: false },
      }
    },
  },
  'POST /backups/auto': {
    clientFunction: 'ScheduleForm',
    async setUp({ admin }) {
      // The type makes the form complete, so a new required field in AutoBackupSettings shows up
      // here as a type error.
      const base: AutoBackupSettings = {
        enabled: true,
        intervalHours: 24,
        mode: 'interval',
        dailyAt: '03:00',
        keepCount: 15,
        emailOnSuccess: false,
        emailTo: '',
      }
      await admin.ask('/backups/auto', { method: 'POST', body: base })
      // Theirs changes mode and dailyAt together, and both have to survive the new keepCount from
      // mine.
      return {
        client: admin,
        path: '/backups/auto',
        base,
        mine: { ...base, keepCount: 90 },
        theirs: { ...base, mode: 'daily', dailyAt: '04:30' },
        // The settings are read from the status route, which has its own names for them: keepCount
        // comes back as autoBackupKeepCount, and so on.
        read: () => readAs<BackupStatus>(admin, '/backups/status'),
        merged: {
          autoBackupRunning: true,
          autoBackupKeepCount: 90,
          autoBackupMode: 'daily',
          autoBackupDailyAt: '04:30',
        },
      }
    },
  },
  'POST /backups/dir': 'a folder',
  'PUT /backups/webdav': {
    clientFunction: 'WebDavBackupPanel',
    async setUp({ admin }) {
      const form = { enabled: false, endpoint: 'https://dav.example.com', username: 'ada', remotePath: 'a' }
      await admin.ask('/backups/webdav', { method: 'PUT', body: { ...form, password: 'old' } })
      // Read after the save above, so that connection is the value that the server gives out with
      // these settings.
      const { connection } = await readAs<WebDavConfig>(admin, '/backups/webdav')
      // Mine changes the endpoint, username and password as a group, theirs the switch and the
      // remote path. The result must take the whole group from mine, because a new endpoint with
      // the old username would be a mix that nobody entered.
      return {
        client: admin,
        path: '/backups/webdav',
        base: { ...form, connection },
        mine: { ...form, endpoint: 'https://new.example.com', username: 'eve', password: 'new' },
        theirs: { ...form, enabled: true, remotePath: 'b' },
        read: () => readAs<WebDavConfig>(admin, '/backups/webdav'),
        merged: {
          endpoint: 'https://new.example.com',
          username: 'eve',
          passwordSet: true,
          enabled: true,
          remotePath: 'b',
        },
      }
    },
  },
  'PUT /email/smtp': {
    clientFunction: 'SmtpSettingsPanel',
    async setUp({ admin }) {
      const form = {
        enabled: false,
        host: 'old.example.com',
        port: 465,
        secure: true,
        username: 'ada',
        fromName: '',
      }
      // The old password is sent in this first save only. Base leaves it out, and mine is the only
      // form that sends another one.
      await admin.ask('/email/smtp', { method: 'PUT', body: { ...form, password: 'old' } })
      const { connection } = await readAs<SmtpSettings>(admin, '/email/smtp')
      // Host, port and secure belong together: mine moves from 465 with secure on to 587 with it
      // off. Theirs still sends the old three, which must not come back when it is saved last.
      return {
        client: admin,
        path: '/email/smtp',
        base: { ...form, connection },
        mine: { ...form, host: 'new.example.com', port: 587, secure: false, password: 'new' },
        theirs: { ...form, enabled: true, fromName: 'Garden' },
        read: () => readAs<SmtpSettings>(admin, '/email/smtp'),
        merged: {
          host: 'new.example.com',
          port: 587,
          secure: false,
          hasPassword: true,
          enabled: true,
          fromName: 'Garden',
        },
      }
    },
  },
  'PUT /attachments/_storage/config': {
    clientFunction: 'AttachmentStorageSection',
    async setUp({ admin }) {
      const path = '/attachments/_storage/config'
      const form = { enabled: false, endpoint: 'https://s3.example.com', region: 'auto', bucket: 'old', prefix: '' }
      await admin.ask(path, { method: 'PUT', body: { ...form, secretAccessKey: 'old' } })
      // The form has no connection of its own, so it is fetched once the first configuration is
      // stored.
      const { connection } = await readAs<AttachmentStorageConfig>(admin, path)
      // Mine switches the bucket along with its key, and theirs sets only the prefix. The prefix
      // must end up with the new bucket, whichever form is saved first.
      return {
        client: admin,
        path,
        base: { ...form, connection },
        mine: { ...form, bucket: 'new', secretAccessKey: 'new' },
        theirs: { ...form, prefix: 'notes' },
        read: () => readAs<AttachmentStorageConfig>(admin, path),
        merged: { bucket: 'new', secretAccessKeySet: true, prefix: 'notes' },
      }
    },
  },
  'PUT /workspaces/:id': {
    clientFunction: 'workspaceChange',
    async setUp({ ann }) {
      const path = `/workspaces/${await newWorkspace(ann)}`
      // Equal to the values in newWorkspace, so no extra save is needed before the forms are
      // returned.
      const base = { name: 'Garden', description: 'Beds', icon: '🌱' }
      // The description changes at both ends: "Beds" becomes "The Beds" in mine and "Beds and
      // trees" in theirs, giving "The Beds and trees". The icon is expected too, to show that a
      // field nobody changed stays.
      return {
        path,
        base,
        mine: { ...base, name: 'Yard', description: 'The Beds' },
        theirs: { ...base, description: 'Beds and trees' },
        read: () => readAs(ann, path),
        merged: { name: 'Yard', description: 'The Beds and trees', icon: '🌱' },
      }
    },
  },
  'PUT /workspaces/:id/features': {
    clientFunction: 'FeatureList',
    async setUp({ ann }) {
      const path = `/workspaces/${await newWorkspace(ann)}/features`
      // Lists only the two features that the forms switch off. The result also expects notes to be
      // on, so a feature that no form mentions has to keep its value.
      const base = { tasks: true, files: true }
      return {
        path,
        base,
        mine: { ...base, tasks: false },
        theirs: { ...base, files: false },
        read: () => readAs(ann, path),
        merged: { tasks: false, files: false, notes: true },
      }
    },
  },
  'PUT /workspaces/:id/members/:userId': 'a role',
}
