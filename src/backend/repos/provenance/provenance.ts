import type { RepoUntrustedData, WouldRun } from '#common/git/error-codes.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Git } from '#backend/git/process/git.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { repoUntrusted } from '../errors/git-command-error.ts'
import { findCodeSources, type Revision } from './find-sources.ts'
import { listStartingFiles } from './would-run.ts'

/**
 * Whose code a place holds. A person who trusts a repository has trusted those who write to it, and nobody else: a worktree
 * made from a fork holds a stranger's settings, hooks and servers, which agent programs run as soon as they start.
 */
export type Provenance =
  | { is: 'own' }
  /** `fork` is the one to ask about, or the first of those that are trusted. */
  | { is: 'foreign'; repoId: string; fork: string; trusted: boolean }
  /** Never treated as trusted. */
  | { is: 'unknown'; reason: string }

export interface PlaceTrust {
  provenanceOf(folder: string, revision?: Revision): Promise<Provenance>
  /** What the person has to trust before anything starts in a folder; they may take it back at any time. Asks no git. */
  findUntrusted(folder: string): RepoUntrustedData | undefined
  /** Whether what a folder brings along may run there. */
  mayRunCodeOf(folder: string): Promise<boolean>
  /**
   * Refuses to start anything in a place that nobody has trusted, or where a stranger's code lies; with a revision, where
   * that is to be checked out. The refusal holds the question to the person.
   */
  assertMayRun(folders: readonly string[], revision?: Revision): Promise<void>
  /** For all that comes from this fork of the repository, now and later. */
  trustFork(repoId: string, fork: string): void
  /** Is called after each `trustFork`. */
  onTrusted(listener: () => void): () => void
}

interface PlaceTrustOptions {
  db: Pick<AppDatabase, 'isForkTrusted' | 'keepFetched' | 'keepRemotes' | 'listRepoCommands' | 'trustFork'>
  git: Git
  logger: ScopedLogger
  /** The repository of the catalog to whose checkouts a folder belongs. */
  findRepository: (folder: string) => string | undefined
  findUntrusted: (folder: string) => RepoUntrustedData | undefined
  /** Where Orvane itself lets agents work. */
  isOwnFolder: (folder: string) => boolean
  /** The person's own at git hosts, as `github.com/ada`: their fork is no stranger's. */
  listAccounts: () => string[]
}

export function createPlaceTrust(options: PlaceTrustOptions): PlaceTrust {
  const { db, git, logger, findRepository, isOwnFolder, listAccounts } = options
  const listeners = new Set<() => void>()
  const findUntrusted = (folder: string) => (isOwnFolder(folder) ? undefined : options.findUntrusted(folder))

  async function provenanceOf(folder: string, revision?: Revision): Promise<Provenance> {
    const repoId = findRepository(folder)
    // Of a folder that holds no repository of ours, all is trusted or nothing.
    if (repoId === undefined) return { is: 'own' }
    try {
      const sources = await findCodeSources(git, folder, {
        accounts: listAccounts(),
        keepRemotes: (remotes) => db.keepRemotes(repoId, remotes),
        keepFetched: (commits) => db.keepFetched(repoId, commits),
        asked: revision,
      })
      const asked = sources.find((fork) => !db.isForkTrusted(repoId, fork))
      const fork = asked ?? sources[0]
      return fork === undefined ? { is: 'own' } : { is: 'foreign', repoId, fork, trusted: asked === undefined }
    } catch (err) {
      logger.warn('it could not be told whose code a folder holds', { folder, err })
      return { is: 'unknown', reason: errorMessage(err) }
    }
  }

  async function listWouldRun(repoId: string, folder: string, revision?: string): Promise<WouldRun[]> {
    const commands = db
      .listRepoCommands(repoId)
      .flatMap(({ trigger, command }) => (trigger === 'copy-created' ? command : []))
    const files = await listStartingFiles(git, folder, revision)
    return [...files, ...(commands.length > 0 ? [{ file: '', what: 'setup' as const, commands }] : [])]
  }

  return {
    provenanceOf,
    findUntrusted,
    async mayRunCodeOf(folder) {
      if (findUntrusted(folder)) return false
      const provenance = await provenanceOf(folder)
      return provenance.is === 'own' || (provenance.is === 'foreign' && provenance.trusted)
    },
    async assertMayRun(folders, revision) {
      for (const path of folders) {
        const untrusted = findUntrusted(path)
        if (untrusted) throw repoUntrusted(untrusted)
        const provenance = await provenanceOf(path, revision)
        if (provenance.is === 'own' || (provenance.is === 'foreign' && provenance.trusted)) continue
        if (provenance.is === 'unknown') throw repoUntrusted({ path, locations: [] }, provenance.reason)
        const { repoId, fork } = provenance
        const wouldRun = await listWouldRun(repoId, path, revision?.revision)
        throw repoUntrusted({ path, locations: [{ kind: 'fork', id: repoId, fork, wouldRun }] })
      }
    },
    trustFork(repoId, fork) {
      db.trustFork(repoId, fork)
      for (const listener of listeners) listener()
    },
    onTrusted(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
