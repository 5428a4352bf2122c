import type { RepositoryHandle } from '../library/repository-handle.ts'

/** A branch as git is to be given it: of a branch and a tag with the same name, it would take the tag. */
export async function branchRevision(repo: RepositoryHandle, name: string): Promise<string> {
  const hasNamesake = await repo.refs.validateReference(`refs/tags/${name}`, { force: true })
  const branch = hasNamesake && (await repo.branches.getBranch(name, { force: true }))
  return branch ? branch.refName.replace(/^refs\//, '') : name
}
