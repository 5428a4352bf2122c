/*
 * Moves `main` as a process of its own and kills itself with SIGKILL at the step the fourth
 * argument names: `swap`, `refs` or `done`. The patches are in place before the change starts.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'

/** Moves `main` in a checkout from one commit to another, and dies at a step of that. */
const [path = '', from = '', to = '', at] = process.argv.slice(2)
const die = () => process.kill(process.pid, 'SIGKILL')

if (at === 'swap') {
  const rename = fs.renameSync
  let renamed = 0
  fs.renameSync = (...names) => {
    rename(...names)
    // Renames made before the index lock exists don't count; the second one under it has already
    // happened when the process dies.
    if (fs.existsSync(`${path}/.git/index.lock`) && ++renamed === 2) die()
  }
  // Without this, named imports of `node:fs` would keep calling the unpatched function.
  syncBuiltinESMExports()
}
const { library, git } = createTestLibrary()
const run = git.run.bind(git) as (...args: unknown[]) => Promise<never>
git.run = async (options: unknown, ...args: unknown[]) => {
  const moves = args[0] === 'update-ref'
  if (moves && at === 'refs') die()
  const result = await run(options, ...args)
  if (moves && at === 'done') die()
  return result
}
await library.checkouts.change(path, {
  reason: 'move',
  refs: [{ ref: 'refs/heads/main', from, to }],
  async prepare({ stage }) {
    await stage(['read-tree', '-m', '-u', from, to])
    return 'follow-index'
  },
})
