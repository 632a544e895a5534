/*
 * Holds the cases for accounts, access tokens, fonts, backups and AI settings. Cases about signing
 * in or registering use a fresh visitor in place of the default client, and those that manage
 * users or backups use the admin, whose requests carry the sudo token added in the test's setup.
 * Values shared by several bodies stand at the top, and a second body changes only the name. The
 * backup cases name no table, so only their answers are compared.
 */
import { formWith, type Posts, textFile } from './post'

/**
 * Spread into both profile bodies below; the second replaces `name` and leaves the rest, so that
 * the name alone makes it a new request.
 */
const profile = { name: 'Mine', provider: 'custom', apiUrl: 'https://model.test/v1', model: 'small' }
/**
 * Asks for a token with one scope and a limited life. The token's text is part of what repeated
 * answers must agree on, if the server sends it.
 */
const tokenFields = { name: 'Reader', scopes: ['notes:read'], resourceMode: 'unrestricted', expiresInDays: 30 }
/**
 * All accounts made here have the same password, so two bodies differ only in the username.
 */
const account = (username: string) => ({ username, password: 'secret-password' })

export const settingPosts: Posts = {
  'POST /auth/login': ({ server }) => {
    // Ann was registered in the test's setup, and this login works only with the password she got
    // there. A visitor sends it, so that her own client, which the other cases use by default,
    // isn't involved. Three equal logins must leave one new session.
    return { client: server.visitor(), path: '/auth/login', body: account('ann'), adds: 'sessions' }
  },
  'POST /auth/register': ({ server }) => {
    // Both names must be new to the server, because all cases share one database. They differ from
    // the users of the setup and from those that the admin creates below.
    const [body, other] = [account('carl'), account('cora')]
    return { client: server.visitor(), path: '/auth/register', body, other, adds: 'users' }
  },
  'POST /auth/logout': 'an end',
  'POST /auth/sudo': 'a key, of which there may be many',
  'POST /auth/change-password': 'one password',
  'POST /auth/factory-reset': 'an end',
  'POST /auth/2fa/verify': 'a code counts once',
  'POST /auth/2fa/setup': 'a question',
  'POST /auth/2fa/activate': 'on or off',
  'POST /auth/2fa/disable': 'on or off',
  'POST /auth/2fa/regenerate-recovery-codes': 'the first codes are answered again, or nobody could ever use them',
  'POST /users': ({ admin }) => {
    // The admin client has to be named, or the request would be sent as ann. The two usernames
    // again occur nowhere else.
    return {
      client: admin,
      path: '/users',
      body: account('dora'),
      other: account('dave'),
      adds: 'users',
    }
  },
  'POST /users/:id/reset-password': 'one password',
  'POST /tokens': () => ({
    path: '/tokens',
    body: tokenFields,
    other: { ...tokenFields, name: 'Other reader' },
    adds: 'access_tokens',
  }),
  'POST /fonts/upload': () => {
    // The escapes are each encoded as one byte, so the file begins with 0, 1, 0, 0, as a TrueType
    // font does. The rest is plain text, so this works only as long as the upload doesn't read the
    // whole font.
    const font = new File([Buffer.from('\0\x01\0\0 and more')], 'mine.ttf')
    // One font and no second body: the count must rise by one, however often the form is sent.
    return { path: '/fonts/upload', body: formWith(font), adds: 'fonts' }
  },
  'POST /email/smtp/test': 'a trial',
  'POST /backups': ({ admin }) => ({ client: admin, path: '/backups', body: { type: 'db-only' } }),
  'POST /backups/auto': 'settings',
  'POST /backups/dir': 'one folder',
  'POST /backups/upload': ({ admin }) => ({ client: admin, path: '/backups/upload', body: formWith(textFile()) }),
  'POST /backups/webdav/test': 'a trial',
  'POST /backups/webdav/upload/:filename': 'names the file',
  'POST /backups/:filename/restore': 'names the file',
  'POST /backups/:filename/send-email': 'the same letter',
  'POST /data-file/import': 'the same as an upload of a backup, after which the server begins anew',
  'POST /data-file/vacuum': 'a second time, nothing is left to do',
  'POST /data-file/cleanup-orphans': 'a second time, nothing is left to do',
  'POST /attachments/_repair/missing/:id/upload': 'one file',
  'POST /attachments/_repair/dangling/remove': 'names what goes',
  'POST /attachments/_storage/test': 'a trial',
  'POST /settings/system-update/preflight': 'is refused',
  'POST /settings/system-update/apply': 'is refused',
  'POST /settings/system-update/jobs/:id/cancel': 'is refused',
  'POST /user-preferences/ai-profiles': () => ({
    path: '/user-preferences/ai-profiles',
    body: profile,
    other: { ...profile, name: 'Other' },
    adds: 'ai_profiles',
  }),
  'POST /user-preferences/ai-profiles/discover-models': 'a question',
  'POST /user-preferences/ai-reliable/ask': 'a question to a model',
  'POST /ai/test': 'a trial',
  'POST /ai/embeddings/models': 'a question',
  'POST /ai/embeddings/test': 'a trial',
  'POST /ai/embeddings/rebuild': 'a second time, it begins anew',
  'POST /ai/chat': 'a question to a model',
  'POST /ai/ask': 'a question to a model',
  'POST /ai/classify': 'a question to a model',
  'POST /ai/notebook-summary': 'a question to a model',
  'POST /ai/notebook-mermaid': 'a question to a model',
  'POST /ai/batch-format': 'names the notes',
  'POST /ai/chat-history': 'names the message',
  'POST /ai/conversations': () => ({
    path: '/ai/conversations',
    body: { title: 'Roses' },
    other: { title: 'Tulips' },
    adds: 'ai_conversations',
  }),
  'POST /ai/prompts': () => ({
    path: '/ai/prompts',
    body: { name: 'Shorter', prompt: 'Say it shorter.' },
    other: { name: 'Longer', prompt: 'Say more.' },
    adds: 'ai_prompts',
  }),
  'POST /ai/prompts/:id/touch': 'counts how often somebody uses it',
}
