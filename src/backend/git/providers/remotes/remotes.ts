import { timedListParse } from '#backend/git/parsers/timed-parse.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'
import { _GitRemote, type GitRemoteInit } from '#backend/git/records/remote.ts'
import type { SubProviderContext } from '../context.ts'
import { builtInRemoteProviders, matchRemoteProvider } from './provider-matchers.ts'
import type { RemoteProvider } from './remote-provider.ts'
import { createSshHostNames } from './ssh-host-names.ts'
import { repositoryKeys } from '#backend/git/records/qm-keys.ts'

interface ListOptions {
  /** The chosen default remote first, then `origin`, `upstream`, and the others by name. */
  sort?: boolean
}

export interface RemotesGitSubProvider {
  getRemotes(repoPath: string, options?: ListOptions, signal?: AbortSignal): Promise<_GitRemote[]>
  getRemoteNames(repoPath: string, signal?: AbortSignal): Promise<string[]>
  getRemote(repoPath: string, name: string, signal?: AbortSignal): Promise<_GitRemote | undefined>
  /** @uncalled */
  getDefaultRemote(repoPath: string, signal?: AbortSignal): Promise<_GitRemote | undefined>
  /** @uncalled */
  getRemotesWithProviders(repoPath: string, options?: ListOptions, signal?: AbortSignal): Promise<_GitRemote[]>
  getBestRemotesWithProviders(repoPath: string, signal?: AbortSignal): Promise<_GitRemote[]>
  /** @uncalled */
  getBestRemoteWithProvider(repoPath: string, signal?: AbortSignal): Promise<_GitRemote | undefined>
  /** @uncalled */
  setRemoteAsDefault(repoPath: string, name: string, value?: boolean): Promise<void>
}

export function createRemotesSubProvider({ git, cache, hooks, provider }: SubProviderContext): RemotesGitSubProvider {
  const readSshHostNames = createSshHostNames()

  async function readList(repoPath: string, cancellation: AbortSignal): Promise<_GitRemote[]> {
    const [path, commonPath] = [normalizePath(repoPath), cache.getCommonPath(repoPath)]
    // Every fetch drops the list, which would otherwise cost a process for each worktree.
    if (path !== commonPath)
      return (await remotes.getRemotes(commonPath, {}, cancellation)).map((remote) => remote.withRepoPath(path))
    const [{ stdout }, defaultName] = await Promise.all([
      git.run({ cwd: repoPath, cancellation }, 'remote', '-v'),
      provider.config.getQmConfig(repoPath, repositoryKeys.defaultRemote),
    ])
    const parse = (hostNames: ReadonlyMap<string, string> = new Map()) =>
      parseRemotes(
        stdout,
        path,
        (url, domain, place) =>
          matchRemoteProvider(builtInRemoteProviders, url, hostNames.get(domain) ?? domain, place),
        defaultName,
      )
    const list = parse()
    const unknown = list.filter(
      ({ provider, scheme, domain }) => !provider && domain && ['', 'ssh://'].includes(scheme),
    )
    return unknown.length === 0 ? list : parse(await readSshHostNames(unknown.map(({ domain }) => domain)))
  }

  const remotes: RemotesGitSubProvider = {
    async getRemotes(repoPath, { sort } = {}, cancellation) {
      if (!repoPath) return []
      const list = await cache.remotes.getOrCreate(repoPath, (_, signal) => readList(repoPath, signal), {
        cancellation,
      })
      return sort ? list.toSorted((a, b) => rank(a) - rank(b) || byName(a, b)) : [...list]
    },
    getRemoteNames: async (repoPath, signal) =>
      (await remotes.getRemotes(repoPath, {}, signal)).map(({ name }) => name),
    getRemote: async (repoPath, name, signal) =>
      (await remotes.getRemotes(repoPath, {}, signal)).find((remote) => remote.name === name),
    getDefaultRemote: async (repoPath, signal) => (await remotes.getRemotes(repoPath, { sort: true }, signal))[0],
    getRemotesWithProviders: async (...args) => (await remotes.getRemotes(...args)).filter((remote) => remote.provider),

    async getBestRemotesWithProviders(repoPath, cancellation) {
      if (!repoPath) return []
      const best = cache.bestRemotes.getOrCreate(
        repoPath,
        async (controller, signal) => {
          const all = await remotes.getRemotes(repoPath, { sort: true }, signal)
          if (all.length === 0) controller.invalidate()
          return all.filter((remote) => remote.provider).sort(byName)
        },
        { cancellation },
      )
      return [...(await best)]
    },
    getBestRemoteWithProvider: async (...args) => (await remotes.getBestRemotesWithProviders(...args))[0],

    async setRemoteAsDefault(repoPath, name, value = true) {
      await provider.config.setQmConfig(repoPath, repositoryKeys.defaultRemote, value ? name : undefined, {
        throwOnError: true,
      })
      hooks.cache.onReset(repoPath, 'remotes')
      hooks.repository.onChanged(repoPath, ['remotes', 'remoteProviders'])
    },
  }
  return remotes
}

const rank = (remote: _GitRemote) => (remote.default ? 0 : ['origin', 'upstream', remote.name].indexOf(remote.name) + 1)
const byName = (a: _GitRemote, b: _GitRemote) => a.name.localeCompare(b.name)

/** Reads `git remote -v`. Where fetches and pushes go to different hosts, the host of the pushes counts. */
export function parseRemotes(
  listing: string,
  repoPath: string,
  findProvider: (url: string, domain: string, path: string) => RemoteProvider | undefined,
  defaultName: string | undefined,
): _GitRemote[] {
  return timedListParse(`Git.parseRemotes(${repoPath})`, 'remotes', listing, (text) => {
    const found = new Map<string, GitRemoteInit>()
    for (const line of text.split('\n')) {
      // A partial clone's filter follows the type.
      const [, name, url, type] = /^([^\t]+)\t(.*) \((.*)\)[^)]*$/.exec(line.trim()) ?? []
      if (!name || !url || !type) continue
      const place = parseGitUrl(url)
      const remote = found.getOrInsert(name, { repoPath, name, urls: [], default: name === defaultName, ...place })
      remote.urls.push({ url, type })
      const provider = (!remote.provider || type === 'push') && findProvider(url, place.domain, place.path)
      if (provider) Object.assign(remote, place, { provider })
    }
    return Array.from(found.values(), (init) => new _GitRemote(init))
  })
}
