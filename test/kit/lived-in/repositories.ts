/*
 * Makes repositories side by side and, within each, three worktrees one after another. Each
 * repository is created, given a remote and a branch, registered and trusted before its worktrees
 * are added. The result is one flat list of places, three in a row for each repository, which
 * `addTasks` goes through by turns.
 */
import { basename, dirname, join } from 'node:path'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { writeFiles } from '../folders.ts'
import { createRepository } from '../repositories.ts'

/** A worktree of a repository that the back end knows. */
export interface Place {
  repoId: string
  worktreeId: string
  worktreePath: string
  branch: string
}

const names = ['shop', 'billing-service', 'design-system', 'docs']
const branches = [
  'fix/cart-total',
  'feature/gift-cards',
  'chore/upgrade-the-test-runner-and-everything-that-it-drags-along',
]

/** Trusted repositories with a remote and worktrees: one with a commit of its own, one with unsaved work, one untouched. */
export async function addRepositories(
  { catalog, git }: BackendRoot,
  count: number,
  made: DisposableStack,
): Promise<Place[]> {
  const places = Array.from({ length: count }, async (_, index) => {
    const round = Math.floor(index / names.length)
    // Names repeat with a number: index 4 is round 1 and gives `shop-2`.
    const name = names[index % names.length]! + (round > 0 ? `-${round + 1}` : '')
    const repository = made.use(
      await createRepository({ 'README.md': `# ${name}\n`, 'src/cart.ts': 'export const total = 0\n' }),
    )
    await repository.addRemote()
    // Makes the first branch ahead of time, with its own commit. That is why the loop checks out
    // an existing branch first and creates the other two from `main`.
    await repository.addBranch(branches[0]!, { 'src/cart.ts': 'export const total = sum(lines)\n' })
    const { id: repoId, path: repoPath } = await catalog.registerRepo({ path: repository.path, name })
    await catalog.trustLocations([{ kind: 'repo', id: repoId }])

    const own: Place[] = []
    for (const branch of branches) {
      // `fix/cart-total` becomes the folder `cart-total` in `worktrees`, next to the repository.
      const request = { path: join(dirname(repoPath), 'worktrees', basename(branch)), branch }
      const { worktrees } = await (own.length === 0
        ? git.worktreeCreateFromBranch(repoPath, repoId, request, { base: 'main' })
        : git.worktreeCreate(repoPath, repoId, { ...request, baseBranch: 'main' }))
      const { id: worktreeId, path: worktreePath } = worktrees.find((entry) => entry.branch === branch)!
      own.push({ repoId, worktreeId, worktreePath, branch })
    }
    // Written after the worktree exists and not committed, so the second place has unsaved work.
    writeFiles(own[1]!.worktreePath, { 'src/gift-cards.ts': 'export const giftCards = []\n' })
    return own
  })
  return (await Promise.all(places)).flat()
}
