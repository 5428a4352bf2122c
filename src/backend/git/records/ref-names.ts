export const headsPrefix = 'refs/heads/'
export const remotesPrefix = 'refs/remotes/'
export const tagsPrefix = 'refs/tags/'
export const replacePrefix = 'refs/replace/'

/** `main`, `origin/main` or `v1.0`. Any other name stays as it is. */
export const shortRefName = (ref: string): string => ref.replace(/^refs\/(?:heads|remotes|tags)\//, '')

/** The name of a local branch's ref; nothing for any other ref. */
export const localBranchName = (ref: string | undefined): string | undefined =>
  ref?.startsWith(headsPrefix) ? ref.slice(headsPrefix.length) : undefined

export const getBranchId = (repoPath: string, remote: boolean, name: string): string =>
  `${repoPath}|${remote ? 'remotes' : 'heads'}/${name}`

export const getTagId = (repoPath: string, name: string): string => `${repoPath}|tags/${name}`

/** What stands for a branch's name while HEAD is detached. No branch can be called so: git forbids blanks. */
export const detachedHeadName = (sha: string): string => `(detached at ${sha.slice(0, 7)})`

export const isDetachedHeadName = (name: string): boolean => name === 'HEAD' || name.startsWith('(detached at ')
