/*
 * Checks the arguments of catalog and new-repository requests and passes them on to the services.
 * Two factories build the handler sets 'app' and 'git' from the services they are given. Where a
 * handler is wrapped in checked, its zod schemas stand in the order of the arguments, so adding or
 * moving an argument means changing both. Requests without arguments go straight to the database
 * or service. Nothing is kept here between calls.
 */
import { z } from 'zod'
import { isBranchPrefix, maxBranchPrefixLength } from '#contract/settings/texts.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * Plain text may be empty, but a NUL would end a path or program argument early, since the
 * operating system treats it as the end of the string.
 */
const text = z.string().refine((value) => !value.includes('\0'), 'It holds a NUL character')
const described = z.object({
  customName: text.nullable(),
  description: text.nullable(),
  branchPrefix: z.string().max(maxBranchPrefixLength).refine(isBranchPrefix, 'No branch can begin with it').nullable(),
})
const time = z.iso.datetime()
/**
 * The order matters: partial() makes the fields before it optional, and the extend after it keeps
 * path required. So { path } alone passes, while a trusted key is dropped, as zod objects strip
 * keys they do not know.
 */
const repoToAdd = described
  .extend({ name: text, addedAt: time, lastActivityAt: time })
  .partial()
  .extend({ path: id, movedFrom: id.nullish() })
/**
 * Each field may be left out, and null is a value of its own where allowed: { syncMethod: null }
 * passes null on, whereas {} does not mention the field.
 */
const repoPatch = described
  .extend({
    aliases: z.array(id),
    trusted: z.boolean(),
    syncMethod: z.enum(['rebase', 'merge']).nullable(),
    syncPush: z.boolean(),
  })
  .partial()
const resourceFields = z.object({ name: id, description: text.nullable() }).partial()

export const createCatalogHandlers = ({ db, catalog }: Pick<BackendServices, 'db' | 'catalog'>) =>
  ({
    getRepos: () => db.getRepos(),
    addRepo: checked([repoToAdd], (repo) => catalog.registerRepo(repo)),
    updateRepo: checked([id, repoPatch], (repoId, patch) => catalog.updateRepo(repoId, patch)),
    removeRepo: checked([id], (repoId) => catalog.removeRepo(repoId)),
    removeUnusedRepos: checked([z.array(id)], (repoIds) => catalog.removeUnusedRepos(repoIds)),
    rescanDefaultRepositoriesRoot: () => catalog.importReposUnderDefaultRoot(),
    inspectRepoSource: checked([text], catalog.inspectRepoSource),
    checkBranchPrefix: checked([text, optionalText], (prefix, repoId) =>
      catalog.scanBranchPrefix(prefix, repoId ? [repoId] : undefined),
    ),

    listFsResources: () => db.listFsResources(),
    addFsResource: checked([resourceFields.extend({ path: id })], catalog.addFsResource),
    addLocationByPath: checked([id], (path) => catalog.addLocationByPath(path)),
    updateFsResource: checked(
      [id, resourceFields.extend({ trusted: z.boolean().optional() })],
      catalog.updateFsResource,
    ),
    removeFsResource: checked([id], (resourceId) => catalog.removeFsResource(resourceId)),

    trustLocations: checked([z.array(trustedLocation).readonly()], (locations) => catalog.trustLocations(locations)),
    listTrustedFolders: () => db.listTrustedFolders(),
    addTrustedFolder: checked([id], (path) => catalog.addTrustedFolder(path)),
    removeTrustedFolder: checked([id], (path) => db.removeTrustedFolder(path)),
  }) satisfies HandlerSet<'app'>

/**
 * Used in createCatalogHandlers above its own declaration, which works as long as that function is
 * first called after this module has loaded. A fork needs a second id, hence the union by kind.
 */
const trustedLocation = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['repo', 'folder', 'path']), id }),
  z.object({ kind: z.literal('fork'), id, fork: id }),
])

const cloneOptions = z.object({ url: id.trim(), parentPath: optional(text), folderName: optional(text) })

export const createNewRepositoryHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    inspectCloneTarget: checked([cloneOptions], (options) => git.inspectCloneTarget(options)),
    cloneRepo: checked([cloneOptions], (options) => git.cloneRepo(options, 'user')),
    initRepo: checked([z.object({ parentPath: optional(text), folderName: id })], (folder) => git.initRepo(folder)),
    getDefaultWorktreeRoot: () => git.worktreeGetDefaultRoot(),
    getDefaultRepositoriesRoot: () => git.repositoriesGetDefaultRoot(),
    getDefaultTasksRoot: () => git.tasksGetDefaultRoot(),
  }) satisfies HandlerSet<'git'>
