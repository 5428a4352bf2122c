/*
 * Works out which branch is the default, for a remote or for the repository itself. A remote's
 * HEAD among the known refs is the first source; getDefaultBranchName may then ask the remote and
 * caches its answer. The local choice stays with refs and config and goes through the remotes in
 * order of preference. setRemoteHeadIfMissing has git store the remote's HEAD, so that later reads
 * find it.
 */
import { noGitPrompts } from '#backend/git/process/environment.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'
import { branchRefsOf, getRef } from '../refs/ref-list.ts'
import type { DefaultBranchReads } from './types.ts'

/**
 * In order of preference: main wins where both exist.
 */
const usualNames = ['main', 'master']
const remoteAnswerTimeoutMs = 30_000

const headOf = (remote: string) => `${remotesPrefix}${remote}/HEAD`

export function createDefaultBranchReads({ git, cache, provider }: SubProviderContext): DefaultBranchReads {
  async function readRemoteHead(repoPath: string, remote: string, signal?: AbortSignal) {
    const target = getRef(await provider.refs.getRefs(repoPath, signal), headOf(remote))?.symref
    return target ? shortRefName(target) : undefined
  }

  const reads: DefaultBranchReads = {
    async getDefaultBranchName(cwd, remote = 'origin', { local, priority } = {}, signal) {
      refuseOptionLike(remote)
      const known = await readRemoteHead(cwd, remote, signal)
      // The remote is contacted only when its HEAD isn't known here, the caller allows it and the
      // remote is configured.
      if (known || local || !(await provider.remotes.getRemote(cwd, remote, signal))) return known
      const askRemote = async (_: unknown, cancellation: AbortSignal) => {
        const options = { cwd, priority, cancellation, timeout: remoteAnswerTimeoutMs, env: noGitPrompts }
        const { stdout } = await git.run(options, 'ls-remote', '--symref', remote, 'HEAD')
        // The line for refs/heads/main becomes origin/main, the same form that readRemoteHead
        // gives.
        const name = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(stdout)?.[1]
        return name && `${remote}/${name}`
      }
      return cache.defaultBranchName
        .getOrCreate(cwd, remote, askRemote, { cancellation: signal })
        .catch(goOnWithout("a remote's word for its default branch"))
    },

    async getPreferredRemotes(repoPath, signal) {
      const names = (await provider.remotes.getRemotes(repoPath, { sort: true }, signal)).map(({ name }) => name)
      // The set drops the second mention: fork, origin and upstream become upstream, origin, fork.
      return [...new Set([...['upstream', 'origin'].filter((name) => names.includes(name)), ...names])]
    },

    async getLocalDefaultBranchName(repoPath, dependsOn = new Set(), signal) {
      const [refs, remotes] = await Promise.all([
        provider.refs.getRefs(repoPath, signal),
        reads.getPreferredRemotes(repoPath, signal),
      ])
      // Notes each ref before looking it up, even one that is missing, since its appearance could
      // change the answer. The caller's set is filled in place.
      const exists = (name: string) => branchRefsOf(name).some((ref) => dependsOn.add(ref) && getRef(refs, ref))

      for (const remote of remotes) {
        dependsOn.add(headOf(remote))
        const name = await readRemoteHead(repoPath, remote, signal)
        // For origin/main the local main is tried first, then origin/main itself.
        const found = name?.startsWith(`${remote}/`) && [name.slice(remote.length + 1), name].find(exists)
        if (found) return found
      }
      // Guesses by usual names start only after no remote's HEAD has led to a branch.
      for (const remote of remotes) {
        const name = usualNames.find((usual) => exists(`${remotesPrefix}${remote}/${usual}`))
        if (name) return exists(name) ? name : `${remote}/${name}`
      }
      const configured = await provider.config.getConfig(repoPath, 'init.defaultBranch')
      // The configured name counts only if such a branch exists; without any match the result is
      // undefined.
      return [configured?.trim(), ...usualNames].find((name) => name && exists(name))
    },

    async setRemoteHeadIfMissing(cwd, remote, runOptions) {
      refuseOptionLike(remote)
      if (await readRemoteHead(cwd, remote, runOptions?.cancellation)) return
      // The caller's options come last and can replace the timeout and the environment.
      const options = { cwd, timeout: remoteAnswerTimeoutMs, env: noGitPrompts, ...runOptions }
      await git.run(options, 'remote', 'set-head', remote, '--auto')
      provider.refs.fireReferenceChanged(cwd, headOf(remote), false)
    },
  }
  return reads
}
