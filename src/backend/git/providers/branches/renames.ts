import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { splitBranchKey } from '#backend/git/config/config-output.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { commonGitDirOf } from '#backend/git/process/git-dir-files.ts'
import { isBranchMetadataKey } from '#backend/git/records/branch.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { readFileStamp } from '../refs/commit-answers.ts'
import { getRef, tipOf, type RefList } from '../refs/ref-list.ts'
import { branchFields, namesBranch } from '#backend/git/records/qm-keys.ts'

export interface Renaming {
  to: string
  /** In milliseconds, of which git keeps only whole seconds. Infinity where the log was read without its times. */
  at: number
}

/** Lists the branches that somebody wants to know of. `among`: the only ones that can have been renamed. */
export type WantedBranches = (among?: readonly string[]) => Promise<Iterable<string>>

export interface BranchRenames {
  /**
   * What branches that are gone are called now. Git's own log tells, whoever renamed them; a branch that is there, or was
   * deleted, is left out. Raises git's failure.
   */
  findRenamedBranches(
    repoPath: string,
    names: readonly string[] | WantedBranches,
    signal?: AbortSignal,
  ): Promise<Map<string, Renaming>>
  /** The branches that Orvane's keys in the repository are about, or name. */
  listBranchesWithKeys(repoPath: string): Promise<Set<string>>
  /** Takes those keys along to the branch's new name. */
  moveBranchKeys(repoPath: string, oldName: string, newName: string): Promise<void>
}

const renaming = /(?:(\d+) [-+]\d+)?\tBranch: renamed refs\/heads\/(.+) to refs\/heads\/(.+)$/gm
const filesAtOnce = 16
/** What a person has chosen under the new name, and when it was last at work. */
const isLaterWord = (field: string) => field === branchFields.userMergeTarget || isBranchMetadataKey(field)

interface KnownLog {
  tip: string
  /** What the branch was called before. */
  earlierNames: readonly EarlierName[]
}

interface EarlierName {
  name: string
  until: number
}

export function createBranchRenames({ cache, provider }: SubProviderContext): BranchRenames {
  /** The logs that were read, by common path and then by branch. */
  const known = new Map<string, ReadonlyMap<string, KnownLog>>()
  /** Whoever renames a branch moves its keys, and so does whoever hears of it. */
  const moves = createKeyedQueue()

  const usesTables = async (gitDir: string) => (await readFileStamp(`${gitDir}/reftable/tables.list`)) !== undefined

  async function readEarlierNames(repoPath: string, gitDir: string, branch: string): Promise<EarlierName[]> {
    const log = (await usesTables(gitDir))
      ? (await provider.refs.getReflogEntries(repoPath, headsPrefix + branch, { grep: '^Branch: renamed ' }))
          .map(({ message }) => `\t${message}`)
          .join('\n')
      : await readOutsideText(`${gitDir}/logs/${headsPrefix}${branch}`).catch(() => '')
    const renames = [...log.matchAll(renaming)]
    // The log of a copy begins as that of its original, whose names were never its own.
    if (renames.at(-1)?.[3] !== branch) return []
    return renames.map(([, seconds, from]) => ({ name: from!, until: seconds ? Number(seconds) * 1000 : Infinity }))
  }

  /** A branch gets another log only by being renamed to a name that wasn't there, or that another branch has just lost. */
  async function readLogs(repoPath: string, refs: RefList): Promise<ReadonlyMap<string, KnownLog>> {
    const commonPath = cache.getCommonPath(repoPath)
    const gitDir = commonGitDirOf(await provider.config.getGitDir(repoPath))
    const before = known.get(commonPath) ?? new Map<string, KnownLog>()
    const heads = refs.filter(({ name }) => name.startsWith(headsPrefix))
    const present = new Set(heads.map(({ name }) => name.slice(headsPrefix.length)))
    const lostTips = new Set([...before].flatMap(([name, { tip }]) => (present.has(name) ? [] : tip)))
    const now = new Map<string, KnownLog>()
    await mapSettledWithConcurrency(heads, filesAtOnce, async (record) => {
      const [name, tip] = [record.name.slice(headsPrefix.length), tipOf(record)]
      const log = before.get(name)
      const isOld = log && !lostTips.has(tip)
      now.set(name, { tip, earlierNames: isOld ? log.earlierNames : await readEarlierNames(repoPath, gitDir, name) })
    })
    known.set(commonPath, now)
    return now
  }

  async function moveKeys(repoPath: string, oldName: string, newName: string): Promise<void> {
    const { values } = await provider.config.getQmConfigMap(repoPath)
    const fieldsOf = (name: string) =>
      [...values].flatMap(([key, value]) => {
        const { branch, field = '' } = splitBranchKey(key) ?? {}
        return branch === name ? [[field, value] as const] : []
      })
    if (oldName !== newName && fieldsOf(oldName).length > 0) {
      // All else was found out for a branch without a past.
      for (const [field, value] of fieldsOf(newName))
        if (isLaterWord(field)) await provider.config.setQmConfig(repoPath, `branch.${oldName}.${field}`, value)
      // Git doesn't merge sections, and refuses to write a key that stands in two.
      await provider.config.removeQmConfigBranchSection(repoPath, newName)
      await provider.config.renameQmConfigBranchSection(repoPath, oldName, newName)
    }
    for (const [key, value] of values) {
      const { branch, field = '' } = splitBranchKey(key) ?? {}
      if (branch !== undefined && branch !== oldName && value === oldName && namesBranch(field))
        await provider.config.setQmConfig(repoPath, key, newName)
    }
    for (const name of [oldName, newName]) {
      cache.deleteBaseBranchName(repoPath, name)
      provider.branches.clearBranchActivityStamps(repoPath, name)
      provider.branches.forgetBranchCreatedFrom(repoPath, name)
    }
  }

  return {
    async findRenamedBranches(repoPath, names, signal) {
      const refs = await provider.refs.getRefs(repoPath, signal)
      const isGone = (name: string) => getRef(refs, headsPrefix + name) === undefined
      const gitDir = commonGitDirOf(await provider.config.getGitDir(repoPath))
      // To read the logs in tables, git runs once for each branch.
      const isAskedFirst = typeof names !== 'function' || (await usesTables(gitDir))
      const asked = isAskedFirst ? [...(typeof names === 'function' ? await names() : names)].filter(isGone) : undefined
      if (asked?.length === 0 || refs.length === 0) return new Map()
      const renamings = [...(await readLogs(repoPath, refs))].flatMap(([to, { earlierNames }]) =>
        earlierNames.flatMap(({ name, until: at }) => (isGone(name) ? [[name, { to, at }] as const] : [])),
      )
      if (renamings.length === 0) return new Map()
      const wanted = new Set(asked ?? (await (names as WantedBranches)(renamings.map(([name]) => name))))
      return new Map(renamings.filter(([name]) => wanted.has(name)))
    },

    async listBranchesWithKeys(repoPath) {
      const { values } = await provider.config.getQmConfigMap(repoPath)
      return new Set(
        [...values].flatMap(([key, value]) => {
          const { branch, field = '' } = splitBranchKey(key) ?? {}
          return branch === undefined ? [] : namesBranch(field) ? [branch, value] : [branch]
        }),
      )
    },

    moveBranchKeys: (repoPath, oldName, newName) =>
      moves.run(cache.getCommonPath(repoPath), () => moveKeys(repoPath, oldName, newName)),
  }
}
