import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { SetupError } from '../setup/machine.js'
import { root } from '../setup/packages.js'
import { findReachedTests } from './reached-tests.ts'

/**
 * The test files below these paths that a change can reach: whatever differs from a revision, or from where the branch left
 * `main`, with what isn't committed and new files.
 */
export function findChangedTests(since: string | boolean, paths: readonly string[]): string[] {
  const base = typeof since === 'string' ? since : findForkPoint()
  const differing = git(
    `There is no revision ${base}.`,
    'diff',
    '--name-only',
    '--no-renames',
    '-z',
    '--end-of-options',
    base,
    '--',
  )
  const untracked = git('', 'ls-files', '--others', '--exclude-standard', '-z')
  const files = [...new Set([...git('', 'ls-files', '-z'), ...untracked])].filter((file) =>
    existsSync(join(root, file)),
  )
  const changed = [...new Set([...differing, ...untracked])]
  const read = (file: string) => readFileSync(join(root, file), 'utf8')
  const found = findReachedTests({ files, changed, read })
  console.log(`Files that differ from ${base}: ${changed.length}. Files of tests that they reach: ${found.length}.`)
  const wanted = paths.map((path) => path.replaceAll('\\', '/').replace(/^\.\/|\/$/g, ''))
  return wanted.length === 0 ? found : found.filter((file) => wanted.some((path) => `${file}/`.startsWith(`${path}/`)))
}

function findForkPoint(): string {
  for (const main of ['main', 'origin/main']) {
    try {
      return git('', 'merge-base', 'HEAD', main).join('').trim()
    } catch {
      // A clone of one branch has only the other.
    }
  }
  throw new SetupError('This checkout has no branch main. Name a revision: npm test -- --changed=REVISION')
}

/** Answers what is separated by NUL. */
function git(failure: string, ...args: string[]): string[] {
  try {
    const output = execFileSync('git', args, {
      cwd: root,
      encoding: 'utf8',
      maxBuffer: 2 ** 30,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    return output.split('\0').filter((each) => each !== '')
  } catch (err) {
    throw failure ? new SetupError(failure) : err
  }
}
