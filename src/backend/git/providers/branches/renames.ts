import { splitBranchKey } from '#backend/git/config/config-output.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { getRef } from '../refs/ref-list.ts'

export interface BranchRenames {
  /**
   * What branches that are gone are called now. Git's own log tells, whoever renamed them; a branch that is there, or was
   * deleted, is left out. Raises git's failure.
   */
  findRenamedBranches(repoPath: string, names: Iterable<string>, signal?: AbortSignal): Promise<Map<string, string>>
  /** The branches that Orvane's keys in the repository are about, or name. */
  listBranchesWithKeys(repoPath: string): Promise<Set<string>>
  /** Takes those keys along to the branch's new name. */
  moveBranchKeys(repoPath: string, oldName: string, newName: string): Promise<void>
}

const renaming = /^(.*)@\{[^}]*\}\0Branch: renamed refs\/heads\/(.+) to refs\/heads\/(.+)$/
const namesBranch = (field: string) => /^qm-merge-(?:base|target(?:-user)?)$/.test(field)

interface KnownRenames {
  /** A rename makes or takes away a name, so the log is read again only when these are others. */
  names: string
  read: Promise<Map<string, string>>
}

export function createBranchRenames({ git, cache, provider }: SubProviderContext): BranchRenames {
  const known = new Map<string, KnownRenames>()

  async function readRenames(repoPath: string): Promise<Map<string, string>> {
    const args = ['log', '--walk-reflogs', '--branches', '--grep-reflog=^Branch: renamed ', '--format=%gD%x00%gs']
    const { stdout } = await git.run({ cwd: repoPath, priority: 'background' }, ...args)
    const renames = stdout.split('\n').flatMap((line) => {
      const [, log, from, to] = renaming.exec(line) ?? []
      return log && from && to ? [{ log, from, to }] : []
    })
    // Each log begins with its last rename, to which all names before it lead. One that was copied leads elsewhere, too.
    const latest = new Map(renames.toReversed().map(({ log, to }) => [log, to]))
    return new Map(renames.toReversed().map(({ log, from }) => [from, latest.get(log)!]))
  }

  return {
    async findRenamedBranches(repoPath, names, signal) {
      const refs = await provider.refs.getRefs(repoPath, signal)
      const isThere = (name: string) => getRef(refs, headsPrefix + name) !== undefined
      const gone = [...new Set(names)].filter((name) => !isThere(name))
      const heads = refs.flatMap(({ name }) => (name.startsWith(headsPrefix) ? name : []))
      if (gone.length === 0 || heads.length === 0) return new Map()
      const commonPath = cache.getCommonPath(repoPath)
      const key = heads.join('\n')
      let renames = known.get(commonPath)
      if (renames?.names !== key) {
        const started = { names: key, read: readRenames(repoPath) }
        started.read.catch(() => known.get(commonPath) === started && known.delete(commonPath))
        known.set(commonPath, (renames = started))
      }
      const found = await renames.read
      return new Map(
        gone.flatMap((name) => {
          const now = found.get(name)
          return now !== undefined && isThere(now) ? [[name, now] as const] : []
        }),
      )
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

    async moveBranchKeys(repoPath, oldName, newName) {
      const { values } = await provider.config.getQmConfigMap(repoPath)
      // What a person has chosen for the new name since is the later word.
      const isSettled = values.has(`branch.${newName}.qm-merge-target-user`)
      if (isSettled) await provider.config.removeQmConfigBranchSection(repoPath, oldName)
      else if (oldName !== newName) {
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
    },
  }
}
