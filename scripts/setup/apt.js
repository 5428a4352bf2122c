import { spawnSync } from 'node:child_process'

const isRoot = process.getuid?.() === 0

/** The command as the person would type it: a container's root often has no `sudo`. */
export const aptGetCommand = isRoot ? 'apt-get' : 'sudo apt-get'

/**
 * Installs packages of the system where `apt-get` can, after one question. Root is asked, too, where somebody can answer. What is
 * still missing afterwards, the caller tells.
 * @param {string[]} packages
 * @param {string} reason
 */
export async function installWithApt(packages, reason) {
  if (spawnSync('apt-get', ['--version']).error) return
  if (!isRoot && spawnSync('sudo', ['--version']).error) return
  // A container has nobody to ask, and its root wants the program to run.
  const isUnattended = isRoot && !process.stdin.isTTY
  const question = `${reason} Install ${packages.join(', ')} with ${aptGetCommand}?`
  if (!isUnattended && !(await agrees(question))) return
  console.error(`Installing ${packages.join(', ')}…`)
  const aptGet = (/** @type {string[]} */ ...args) => {
    // Somebody else on this machine may be installing, too.
    const command = [
      'env',
      'DEBIAN_FRONTEND=noninteractive',
      'apt-get',
      '-qq',
      '-o',
      'DPkg::Lock::Timeout=600',
      ...args,
    ]
    const [file = '', ...rest] = isRoot ? command : ['sudo', ...command]
    spawnSync(file, rest, { stdio: ['inherit', 'ignore', 'inherit'] })
  }
  // One source that is down fails the update, and the others may still serve.
  aptGet('update')
  aptGet('install', '--yes', '--no-install-recommends', ...packages)
}

/** @param {string} question */
async function agrees(question) {
  if (!process.stdin.isTTY) return false
  const { createInterface } = await import('node:readline/promises')
  const terminal = createInterface({ input: process.stdin, output: process.stderr })
  // Ctrl+C and Ctrl+D: whoever gives up wants nothing else to happen, and no stack trace.
  const giveUp = () => {
    console.error()
    process.exit(130)
  }
  terminal.once('SIGINT', giveUp)
  terminal.once('close', giveUp)
  const answer = await terminal.question(`${question} [Y/n] `)
  terminal.off('close', giveUp)
  terminal.close()
  return /^(y|yes|)$/i.test(answer.trim())
}
