import { toReadableError } from './callServer'
import type { adminRoutes } from './routes/admin'
import type { packageImportRoutes } from './routes/packageImports'
import type { transferRoutes } from './routes/transfer'

/*
 * Families that nobody asks at the start: imports, exports, the care of the server. `api` has all their members from the
 * beginning, but their code comes with the first call, or ahead in an idle moment (`src/app/layout/preloadCode.ts`).
 */

export const deferredRoutes = {
  ...fetchedLater<typeof transferRoutes>(async () => (await overTheLine(import('./routes/transfer'))).transferRoutes, {
    getExportNotes: true,
    createMarkdownExportJob: true,
    getMarkdownExportJob: true,
    downloadMarkdownExport: true,
    stageGeneratedExport: true,
    fetchSpacePackage: true,
    downloadSornaPackage: true,
    importSornaPackage: true,
    dryRunSornaPackage: true,
    importSiyuanPackage: true,
    importNotes: true,
    miCloudVerify: true,
    miCloudNotes: true,
    miCloudImport: true,
    oppoCloudImport: true,
    icloudImport: true,
    urlImport: true,
    folderSync: {
      importFile: true,
      importAttachment: true,
      sourceDeleted: true,
      checkDedup: true,
    },
  }),
  ...fetchedLater<typeof packageImportRoutes>(
    async () => (await overTheLine(import('./routes/packageImports'))).packageImportRoutes,
    {
      packageImports: {
        send: true,
        list: true,
        get: true,
        undo: true,
      },
    },
  ),
  ...fetchedLater<typeof adminRoutes>(async () => (await overTheLine(import('./routes/admin'))).adminRoutes, {
    dataFile: {
      getInfo: true,
      downloadExport: true,
      uploadImport: true,
      cleanupOrphans: true,
      vacuum: true,
    },
    backup: {
      status: true,
      list: true,
      create: true,
      upload: true,
      setAuto: true,
      remove: true,
      restore: true,
      getDir: true,
      setDir: true,
      sendEmail: true,
      download: true,
      webDav: {
        get: true,
        put: true,
        test: true,
        upload: true,
        clear: true,
      },
    },
    email: {
      getSmtp: true,
      putSmtp: true,
      testSmtp: true,
    },
    attachmentsAdmin: {
      getStorageStatus: true,
      getStorageConfig: true,
      putStorageConfig: true,
      deleteStorageConfig: true,
      testStorageConfig: true,
      checkRemoteStorage: true,
      scanOrphans: true,
      scanHealth: true,
      uploadMissingReplacement: true,
      removeDanglingReferences: true,
    },
  }),
}

type Names<Group> = {
  [Name in keyof Group]: Group[Name] extends (...args: never[]) => Promise<unknown> ? true : Names<Group[Name]>
}

type Member = (...args: unknown[]) => unknown

function fetchedLater<Group extends object>(fetchGroup: () => Promise<Group>, names: Names<Group>): Group {
  const members = Object.entries(names).map(([name, inner]) => {
    const fetchMember = async () => (await fetchGroup())[name as keyof Group]
    if (inner !== true) return [name, fetchedLater(fetchMember as () => Promise<object>, inner as object)]
    return [name, async (...args: unknown[]) => ((await fetchMember()) as Member)(...args)]
  })
  return Object.fromEntries(members)
}

/** Without the server there is no code, either: that is said as of any other request. */
async function overTheLine<T>(code: Promise<T>): Promise<T> {
  try {
    return await code
  } catch (error) {
    throw toReadableError(error)
  }
}
