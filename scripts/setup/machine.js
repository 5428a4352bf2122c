import { spawnSync } from 'node:child_process'

/** What the person has to mend before anything can run; its message is all that they need to read. */
export class SetupError extends Error {}

const oldestNode = 20
const oldestGit = { major: 2, minor: 34 }

export function checkMachine() {
  const node = Number(process.versions.node.split('.')[0])
  if (node < oldestNode) {
    throw new SetupError(
      `Orvane needs Node.js ${oldestNode} or newer, and this is ${process.versions.node}. Install a current Node.js and run the command again.`,
    )
  }
  if (process.platform === 'win32' && process.arch === 'arm64') {
    throw new SetupError(
      'On Windows, Orvane needs the x64 build of Node.js, which ARM machines run as well. Install it and run the command again.',
    )
  }
  const git = spawnSync('git', ['--version'], { encoding: 'utf8' })
  // A Mac without Apple's developer tools has a git that only offers to install them.
  if (git.error || git.status !== 0) {
    throw new SetupError('Orvane works on git repositories and found no git. Install git and run the command again.')
  }
  const [major = 0, minor = 0] = (git.stdout.match(/\d+\.\d+/)?.[0] ?? '').split('.').map(Number)
  if (major < oldestGit.major || (major === oldestGit.major && minor < oldestGit.minor)) {
    throw new SetupError(
      `Orvane needs git ${oldestGit.major}.${oldestGit.minor} or newer, and this is ${git.stdout.trim()}. Update git and run the command again.`,
    )
  }
}
