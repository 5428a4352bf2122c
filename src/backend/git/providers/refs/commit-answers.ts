import { stat } from 'node:fs/promises'
import type { GitResultCache, GitRunOptions } from '#backend/git/process/run-options.ts'
import { commonGitDirOf } from '#backend/git/process/git-dir-files.ts'
import type { SubProviderContext } from '../context.ts'
import { summarizeRefList, type RefList } from './ref-list.ts'

type Providers = Pick<SubProviderContext, 'provider'>

/** Size and time of a file; nothing when there is none. */
export const readFileStamp = (path: string): Promise<string | undefined> =>
  stat(path).then(
    ({ size, mtimeMs }) => `${size}\0${mtimeMs}`,
    () => undefined,
  )

/** Changes when a shallow clone is deepened; empty for a complete one. */
export async function getShallowStamp({ provider, repoPath }: Providers & { repoPath: string }): Promise<string> {
  return (await readFileStamp(`${commonGitDirOf(await provider.config.getGitDir(repoPath))}/shallow`)) ?? ''
}

/** Changes with what the same commits say of their history: when one is replaced, or a shallow clone deepened. */
export const getHistoryStamp = async (parts: Providers & { repoPath: string }, refs: RefList): Promise<string> =>
  `${summarizeRefList(refs).replaced}\0${await getShallowStamp(parts)}`

/** The run option `caching` for a read that names nothing but commits, by their full hashes. No change of refs spoils it. */
export async function cachingOfCommits(
  { cache, provider }: Pick<SubProviderContext, 'cache' | 'provider'>,
  repoPath: string,
  refs: RefList,
): Promise<GitRunOptions['caching']> {
  const history = await getHistoryStamp({ provider, repoPath }, refs)
  const { commitAnswers } = cache
  const stamped: GitResultCache = {
    getOrCreate: (path, key, ...rest) => commitAnswers.getOrCreate(path, `${history}\0${key}`, ...rest),
    delete: (path, key) => commitAnswers.delete(path, `${history}\0${key}`),
  }
  return { cache: stamped, commonPath: cache.getCommonPath(repoPath) }
}
