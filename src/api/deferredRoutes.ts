/*
 * Builds wrapper functions for three route records. The static imports of these modules are types
 * only, so they don't load any code. The names must be listed as values, because they can't be
 * read from a module that isn't loaded yet. Each wrapper fetches its record when called, looks up
 * the member of the same name and passes the arguments on.
 */
import { toReadableError } from './callServer'
import type { adminRoutes } from './routes/admin'
import type { packageImportRoutes } from './routes/packageImports'
import type { transferRoutes } from './routes/transfer'

/*
 * Routes that aren't needed at start: imports, exports, administration. `api` has their members from the beginning;
 * their code loads with the first call, or before in an idle moment (`src/app/layout/preloadCode.ts`).
 */

export const deferredRoutes = {
  ...deferMembers<typeof transferRoutes>(
    async () => (await withReadableError(import('./routes/transfer'))).transferRoutes,
    {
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
    },
  ),
  ...deferMembers<typeof packageImportRoutes>(
    async () => (await withReadableError(import('./routes/packageImports'))).packageImportRoutes,
    {
      packageImports: {
        send: true,
        list: true,
        get: true,
        undo: true,
      },
    },
  ),
  ...deferMembers<typeof adminRoutes>(async () => (await withReadableError(import('./routes/admin'))).adminRoutes, {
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

/**
 * Mirrors a route record: `true` for an async function, a nested list for a group. The compiler
 * thus refuses a list that lacks a member or names an unknown one.
 */
type Names<Group> = {
  [Name in keyof Group]: Group[Name] extends (...args: never[]) => Promise<unknown> ? true : Names<Group[Name]>
}

type Member = (...args: unknown[]) => unknown

function deferMembers<Group extends object>(fetchGroup: () => Promise<Group>, names: Names<Group>): Group {
  const members = Object.entries(names).map(([name, inner]) => {
    // Runs with each call, not while the object is built, or the code would load at start. Once a
    // module is loaded, `import()` returns the same one again.
    const fetchMember = async () => (await fetchGroup())[name as keyof Group]
    // For a group, `fetchMember` serves as `fetchGroup` one level deeper: `backup.webDav.test()`
    // loads the record, then takes `backup`, `webDav` and `test` from it in turn.
    if (inner !== true) return [name, deferMembers(fetchMember as () => Promise<object>, inner as object)]
    // The member is called without `this`, so a route must not rely on it.
    return [name, async (...args: unknown[]) => ((await fetchMember()) as Member)(...args)]
  })
  // `Object.fromEntries` returns `any` here, so the compiler doesn't compare the result with
  // `Group`. Only the type of `names` ties the two together.
  return Object.fromEntries(members)
}

/** If the code can't be loaded, the error reads like that of any other failed request. */
async function withReadableError<T>(code: Promise<T>): Promise<T> {
  try {
    return await code
  } catch (error) {
    // Covers only the loading. Errors of the route itself come after it and reach the caller
    // unchanged.
    throw toReadableError(error)
  }
}
