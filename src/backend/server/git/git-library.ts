/*
 * Assembles the git library from the database's trust rules, a file watcher, a log of git's costs
 * and the environment that the person's shell provides. Reads and other processes pass through the
 * cost log on their way to git. The trust of places and the guard for hooks build on the finished
 * library, while the library reaches the guard through a callback. What is created along the way
 * is disposed on release.
 */
import { join } from 'node:path'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { joinPath, pathEntries } from '#backend/agents/launch/discovery/program-lookup.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createReadStarter, type ReadStarter } from '#backend/git/process/reads/read-starter.ts'
import { createGitCostLog, type GitCostLog } from '#backend/repos/library/git-cost-log.ts'
import { createGitLibrary, type GitLibrary } from '#backend/repos/library/git-library.ts'
import { createHookGuard } from '#backend/repos/provenance/hook-guard.ts'
import { createOwnFolderTest } from '#backend/repos/provenance/own-folders.ts'
import { createPlaceTrust, type PlaceTrust } from '#backend/repos/provenance/provenance.ts'
import { createTrustTest } from '#backend/repos/library/trust.ts'
import { createHostWatchingProvider } from '#backend/repos/watch/host/host-watching-provider.ts'
import { gitAskpassEnv } from '#backend/repos/network/git-credentials.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  events: BackendEventEmitter
  launching: AgentLaunching
  listAccounts: () => string[]
}

/** The environment for git's hooks, credential helpers and gpg, which need the tools that the person's shell finds. */
export async function readToolEnvironment({ programs }: AgentLaunching): Promise<NodeJS.ProcessEnv> {
  // The searched folders are read only after this wait. The process's own entries come first in
  // the result, so they win when two folders hold a program of the same name.
  await programs.soon()
  return { PATH: joinPath([...pathEntries(process.env), ...programs.searchedFolders()]) }
}

/** Limits the reads of all back ends in this process, since they share its memory. */
const readStarter = createReadStarter()

/** Opens the back end's only git library. That starts no process. */
export function openGitLibrary(
  context: ServiceContext,
  { events, launching, listAccounts }: Neighbours,
): { lib: GitLibrary; gitCost: GitCostLog; placeTrust: PlaceTrust } {
  const { db, dataDir, onRelease } = context
  const logger = context.logger.child('git')

  // Tells of a missing folder only if it belongs to a known worktree other than the main one. The
  // event carries the path as stored in the row, which may be spelled differently from the one
  // that git was given.
  function reportMissingCheckout(path: string) {
    const key = locationKey(path)
    const known = db.listLiveWorktrees().find((each) => !each.isMain && each.path && locationKey(each.path) === key)
    if (known?.path) events.emit('worktree-gone', { worktreePath: known.path })
  }

  const gitCost = createGitCostLog({ logger: context.logger })
  onRelease(() => gitCost.dispose())
  // Counts a read only if the starter really returned one; an empty result goes back to the
  // library uncounted.
  const startRead: ReadStarter['run'] = (program, args, options) => {
    const read = readStarter.run(program, args, options)
    if (read) gitCost.count(args, options.cwd)
    return read
  }
  const trust = createTrustTest(db)
  const watchingProvider = createHostWatchingProvider({ logger: logger.child('watch') })
  onRelease(() => watchingProvider.dispose())
  const library = createGitLibrary(events, {
    watchingProvider,
    spawn: gitCost.spawn,
    // Only Linux copies the memory of whoever starts a process.
    reads: process.platform === 'linux' ? { ...readStarter, run: startRead } : undefined,
    logger,
    ...trust,
    gitLocationCacheFile: join(dataDir, 'git-location.json'),
    // Whoever only waits with patience for a slow shell would take the system's git for the person's own.
    whenPathKnown: () => launching.programs.soon().then(() => launching.loginShell.told),
    getToolEnvironment: () => readToolEnvironment(launching),
    // `guardHooks` is assigned further down, so this callback must not run before this function
    // has got there. Of variables with the same name, the one from the later spread wins.
    getEnvironment: async (folder, line) => ({
      ...(await readToolEnvironment(launching)),
      ...(await gitAskpassEnv({ dataDir, logger })),
      ...(await guardHooks(folder, line)),
    }),
    onMissingFolder: reportMissingCheckout,
    refreshIndexAfterWrites: true,
    validateUnwatchedCaches: true,
  })
  onRelease(() => library.dispose())
  const isOwnFolder = createOwnFolderTest({ db, dataDir })
  const placeTrust = createPlaceTrust({ db, git: library.provider.git, logger, listAccounts, isOwnFolder, ...trust })
  // Can't be created earlier, since it needs the trust of places, which in turn needs the
  // library's git.
  const guardHooks = createHookGuard({
    placeTrust,
    isForkTrusted: (repoId, fork) => db.isForkTrusted(repoId, fork),
  })
  // The library is built with the cost log's `spawn`, so the log has to exist first and learns of
  // the cache only afterwards.
  gitCost.attach({ cacheUsage: () => library.provider.cache.getResourceUsage() })
  return { lib: library, gitCost, placeTrust }
}
