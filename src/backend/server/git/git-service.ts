/*
 * Puts the git service together from credentials, remote access, signing and removed worktrees,
 * which share one library and one logger. Credentials, remote access and signing also receive the
 * same function for the environment, so their programs can find the tools of the person's shell.
 * The file search and the folder index then draw on functions of the finished git service, which
 * is why it is created before them.
 */
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { optionsWithStartUpModule, scriptHost } from '#backend/agents/launch/script-host.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createFolderFileIndex } from '#backend/foundation/utilities/folder-files.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { createGitCredentials } from '#backend/repos/network/git-credentials.ts'
import type { ProviderCredentialLookup } from '#backend/repos/network/provider-credentials.ts'
import { createRemoteAccess } from '#backend/repos/network/remote-access.ts'
import { createFileSearch } from '#backend/repos/paths/file-search.ts'
import { createGitService } from '#backend/repos/service/git-service.ts'
import type { GitServiceParts } from '#backend/repos/service/parts.ts'
import { createSigning } from '#backend/repos/signing/signing-guard.ts'
import { createHostWatchingProvider } from '#backend/repos/watch/host/host-watching-provider.ts'
import { createRemovedWorktrees } from '#backend/repos/worktrees/removed/removed-worktrees.ts'
import type { ServiceContext } from '../services.ts'
import { readToolEnvironment } from './git-library.ts'

interface Neighbours extends Pick<GitServiceParts, 'stopWhatRunsIn'> {
  lib: GitLibrary
  events: BackendEventEmitter
  launching: AgentLaunching
  lookupProviderGitCredential: ProviderCredentialLookup
}

/** Creates the git service and the file search. Building them starts no process. */
export function createGitServices(
  context: ServiceContext,
  { lib, events, launching, lookupProviderGitCredential, stopWhatRunsIn }: Neighbours,
) {
  const { db, dataDir, trash, onRelease } = context
  const logger = context.logger.child('git')

  async function getEnvironment(): Promise<NodeJS.ProcessEnv> {
    // First, since the shell's other variables are in our own only then.
    const tools = await readToolEnvironment(launching)
    // Our own variables are copied after the wait and anew on each call. The tools come last, so
    // their longer `PATH` replaces the one of this process.
    return { ...process.env, ...tools }
  }

  // Says how to run a script of ours: the host's command, plus options that load the start-up
  // module if the host has one. Without such a module the options are an empty string, not
  // undefined.
  function scriptRuntime() {
    const { command, startUpModule } = scriptHost()
    return { command, options: startUpModule ? optionsWithStartUpModule(startUpModule) : '' }
  }

  // Remote access and the git service both get this one instance, and it is returned to the caller
  // too.
  const credentials = createGitCredentials({
    dataDir,
    wrapperPath: entryFile('askpass-wrapper'),
    scriptRuntime,
    getEnvironment,
    logger,
  })
  const remoteAccess = createRemoteAccess({ lib, credentials, lookupProviderGitCredential, getEnvironment, logger })
  const signing = createSigning({ events, logger, getEnvironment })
  const removed = createRemovedWorktrees({ lib, db, dataDir, logger, onRelease })
  const git = createGitService({
    lib,
    db,
    events,
    logger,
    credentials,
    remoteAccess,
    signing,
    trash,
    removed,
    stopWhatRunsIn,
    onRelease,
  })
  // Taken out of the service as plain functions, so they have to work without `git` as their
  // `this`.
  const { readIgnoreConfig, listWorktreeFiles } = git
  // A search watches so many folders that nobody else should wait for their watcher, which ends soon after the last one.
  const watchingProvider = createHostWatchingProvider({ logger: logger.child('file-search') })
  // Gets the file list and the ignore rules from the git service, but watches through the provider
  // above instead of the library's own.
  const fileSearch = createFileSearch({
    readIgnoreConfig,
    listWorktreeFiles,
    watchingProvider,
    logger,
  })
  // The search goes first, since it uses the provider and should not outlive it.
  onRelease(() => {
    fileSearch.dispose()
    watchingProvider.dispose()
  })
  return {
    git,
    removed,
    remoteAccess,
    signing,
    credentials,
    fileSearch,
    folderFiles: createFolderFileIndex({ listRepoFiles: git.listRepoFiles }),
  }
}
