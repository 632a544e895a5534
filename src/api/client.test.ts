import { expect, it } from 'vitest'
import { api } from './client'

/** Every screen and every later layer finds its members here. One that two route files name alike would vanish. */
const members = `
  activateTwoFactor addNoteComment addNotebookMember addSharedComment addTagToNote adminCreateUser adminDeleteUser
  adminGetUserDataSummary adminListUsers adminResetUserPassword adminUpdateUser aiAsk aiBreakdownTask aiChat
  aiClassify anchorBlock appendAiChatHistory applyTaskTemplate applyYjsSubdocumentUpdate archiveHabit batchFormatNotes
  batchTasks checkInHabit clearAiChatHistory clearNoteVersions createHabit createMarkdownExportJob createMindMap
  createMindMapFolder createNote createNoteConfirmed createNotebook createNotebookShareLink createShare createTag
  createTask createTaskDependency createTaskProject createTaskReminder createTaskTemplate createWorkspace
  createWorkspaceInvite deleteAiChatMessage deleteDiary deleteFont deleteHabit deleteMindMap deleteMindMapFolder deleteNote
  deleteNoteComment deleteNotebook deleteNotebookShareLink deleteShare deleteTag deleteTask deleteTaskDependency
  deleteTaskProject deleteTaskReminder deleteTaskTemplate deleteWorkspace deleteWorkspaceInvite disableTwoFactor
  downloadMarkdownExport downloadSornaPackage dryRunSornaPackage emptyTrash exchangeYjsDocument factoryReset fetchSpacePackage getAIModels getAISettings
  getAiChatHistory getBacklinks getBlock getBlockBacklinks getDiaryStats getDiaryTimeline getExportNotes
  getFontFileUrl getFonts getFontsPublic getHabitCheckinLog getHabitCheckins getHabitStats getHabits
  getKnowledgeGraph getKnowledgeStats getLatestRelease getMarkdownExportJob getMe getMindMap getMindMapFolders
  getMindMaps getNote getNoteBlocks getNoteComments getNoteHeadings getNoteIcons getNoteSlim getNoteVersion getNoteVersions
  getNotebookMembers getNotebookShareInfo getNotebookShareLink getNotebooks getNotes getNotesWithTag
  getNotesWithTags getRecentReminders getRegisterConfig getReminderOverview getShare getShareInfo getShareManagement
  getSharedComments getSharedContent getSharedNoteIds getSharedNotebooks getShares getSharesByNote getSiteSettings
  getSiteSettingsPublic getTags getTask getTaskActivityEvents getTaskDependencies getTaskProjects getTaskReminders
  getTaskStats getTaskTemplates getTasks getTrashSummary getTwoFactorStatus getUserPreferences getVersion
  getWorkspace getWorkspaceFeatures getWorkspaceInvites getWorkspaceMembers getWorkspaces getYjsSubdocumentManifest
  getYjsSubdocumentState icloudImport importNotes importSiyuanPackage importSornaPackage importToKnowledge
  joinNotebookShareLink joinWorkspace leaveWorkspace listAllWorkspaces listSessions logout miCloudImport
  miCloudNotes miCloudVerify moveMindMap moveNotebook notebookMermaid notebookSummary oppoCloudImport parseDocument
  pollSharedNote postDiary regenerateRecoveryCodes releaseYjsRoom removeNotebookMember removeTagFromNote
  removeWorkspaceMember reorderNotebooks reorderNotes reorderTasks requestSudoToken resolveNoteLink
  restoreNoteVersion restoreTaskCompletedAt revokeOtherSessions revokeSession search searchNotes searchUsers
  setNoteIcon setupTwoFactor stageGeneratedExport testAIConnection toggleCommentResolved toggleStarMindMap toggleTask
  updateAISettings updateDiary updateHabit updateMindMap updateMindMapFolder updateNote updateNoteConfirmed
  updateNotebook updateNotebookMember updateNotebookShareLink updateRegisterConfig updateSecurity updateShare
  updateSharedContent updateSiteSettings updateTag updateTask updateTaskProject updateTaskReminder
  updateTaskTemplate updateUserPreferences updateWorkspace updateWorkspaceFeatures updateWorkspaceMember uploadFonts
  urlImport verifySharePassword
`

const groups = {
  taskAttachments: 'upload bind remove urlFor',
  taskCalendarFeed: 'get create update rotateToken',
  calendarExportTargets: 'list create update delete test exportNow',
  diaryImages: 'upload remove refreshAddresses urlFor',
  journals:
    'getOrCreateToday checkToday getOrCreateWorkspace checkWorkspace organizeArchive previewArchiveCleanup cleanupArchive restoreArchiveCleanup list getArchive',
  aiConversations: 'list create update remove',
  aiPrompts: 'list create update remove touch',
  attachments: 'upload urlFor remove importRemoteImage',
  files: 'stats list get remove batchRemove rename upload',
  attachmentFolders: 'list create rename remove',
  tokens: 'list create revoke usage',
  folderSync: 'importFile importAttachment sourceDeleted checkDedup',
  noteTransfers: 'preview execute',
  packageImports: 'send list get undo',
  dataFile: 'getInfo downloadExport uploadImport cleanupOrphans vacuum',
  backup: 'status list create upload download setAuto remove restore getDir setDir sendEmail webDav',
  email: 'getSmtp putSmtp testSmtp',
  attachmentsAdmin:
    'getStorageStatus getStorageConfig putStorageConfig deleteStorageConfig testStorageConfig checkRemoteStorage scanOrphans scanHealth uploadMissingReplacement removeDanglingReferences',
}

const words = (text: string) => text.trim().split(/\s+/).sort()

it('offers every member', () => {
  const entries = Object.entries(api)
  const names = entries.flatMap(([name, member]) => (typeof member === 'function' ? name : [])).sort()
  expect(names).toEqual(words(members))
  const nested = entries.filter(([, member]) => typeof member === 'object')
  expect(Object.fromEntries(nested.map(([name, group]) => [name, Object.keys(group).sort()]))).toEqual(
    Object.fromEntries(Object.entries(groups).map(([name, list]) => [name, words(list)])),
  )
})
