/*
 * Labels the saving routes for AI, accounts, backups, mail and workspaces with what they set, or
 * 'not yet'.
 */
import type { Saves } from './save'

/**
 * A key joins the method and the route pattern, parameter names included: 'PUT
 * /workspaces/:id/members/:userId' repeats the path that the workspace routes register, without
 * the /api prefix.
 */
export const settingSaves: Saves = {
  'POST /ai/chat-history': 'not yet',
  'PATCH /ai/conversations/:id': 'a name',
  'PUT /ai/prompts/:id': 'not yet',
  'PUT /ai/settings': 'not yet',
  'PUT /user-preferences/ai-profiles/:id': 'not yet',
  'PUT /user-preferences/ai-profiles/:id/activate': 'which one is used',
  'PUT /user-preferences/ai-reliable/config-enabled': 'whether it is on',
  'PUT /user-preferences': 'not yet',
  'PUT /settings': 'not yet',
  'PUT /auth/register/config': 'whether people may register',
  'POST /auth/change-password': 'not yet',
  'PATCH /users/:id': 'not yet',
  'POST /backups/auto': 'not yet',
  'POST /backups/dir': 'a folder',
  'PUT /backups/webdav': 'not yet',
  'PUT /email/smtp': 'not yet',
  'PUT /attachments/_storage/config': 'not yet',
  'PUT /workspaces/:id': 'not yet',
  'PUT /workspaces/:id/features': 'not yet',
  'PUT /workspaces/:id/members/:userId': 'a role',
}
