/*
 * Joins the Chinese text groups into one tree, which `resources.ts` then completes with the gap
 * texts and the `fixed` group. The property name of a group becomes the first part of its keys:
 * `theme.light` is the entry `light` in the group `theme`. All groups are imported statically, so
 * whoever imports this module loads them together.
 */
import { about } from './about'
import { ai } from './ai'
import { aiChat } from './aiChat'
import { appearance } from './appearance'
import { auth } from './auth'
import { calendar } from './calendar'
import { common } from './common'
import { dataManager } from './dataManager'
import { diary } from './diary'
import { download } from './download'
import { editor } from './editor'
import { editorTabs } from './editorTabs'
import { exportTexts } from './export'
import { fileManager } from './fileManager'
import { files } from './files'
import { folderSync } from './folderSync'
import { fonts } from './fonts'
import { habits } from './habits'
import { iCloud } from './iCloud'
import { journal } from './journal'
import { language } from './language'
import { markdown } from './markdown'
import { miCloud } from './miCloud'
import { mindMap } from './mindMap'
import { note } from './note'
import { noteLink } from './noteLink'
import { noteList } from './noteList'
import { oppoCloud } from './oppoCloud'
import { searchReplace } from './searchReplace'
import { securitySettings } from './securitySettings'
import { server } from './server'
import { settings } from './settings'
import { share } from './share'
import { sidebar } from './sidebar'
import { slash } from './slash'
import { stats } from './stats'
import { tags } from './tags'
import { tasks } from './tasks'
import { theme } from './theme'
import { tiptap } from './tiptap'
import { tokens } from './tokens'
import { urlImport } from './urlImport'
import { userManagement } from './userManagement'
import { versions } from './versions'
import { whatsNew } from './whatsNew'
import { workspaceManagement } from './workspaceManagement'
import { workspaceSwitcher } from './workspaceSwitcher'
import { youdao } from './youdao'

/**
 * A new group needs both its import and an entry here, as an import alone doesn't put it into the
 * tree. Renaming a property changes all keys below it. `export` is a reserved word and can't name
 * a variable, so that group is imported as `exportTexts` and gets its key here.
 */
export const zhCN = {
  common,
  auth,
  sidebar,
  noteList,
  share,
  editor,
  tiptap,
  searchReplace,
  slash,
  settings,
  editorTabs,
  securitySettings,
  userManagement,
  workspaceSwitcher,
  workspaceManagement,
  files,
  dataManager,
  tasks,
  habits,
  stats,
  tags,
  theme,
  appearance,
  export: exportTexts,
  fonts,
  language,
  urlImport,
  miCloud,
  oppoCloud,
  iCloud,
  youdao,
  mindMap,
  ai,
  aiChat,
  server,
  diary,
  download,
  about,
  whatsNew,
  versions,
  tokens,
  calendar,
  note,
  markdown,
  folderSync,
  fileManager,
  journal,
  noteLink,
}
