/*
 * Runs git on the host from inside a Flatpak sandbox by wrapping each command in a host launch.
 * The locator searches through the same spawn function, so the git it finds is the one that later
 * commands run.
 */
import { spawn } from 'node:child_process'
import { once } from '#common/collections/once.ts'
import { wrapHostLaunch } from '#backend/foundation/processes/host-launch.ts'
import { UnableToFindGitError } from '#backend/git/process/errors.ts'
import { findSpecificGit, type GitLocator } from '#backend/git/process/locator.ts'
import type { Spawn } from '#backend/git/process/start-process.ts'

/** The sandbox has no git. The host's runs, with the variables that were set for it rather than inherited. */
const spawnOnHost: Spawn = (command, args, options) => {
  // Only names are collected here. A PATH equal to this process's own is left out, while GIT_
  // variables and LANGUAGE are passed on even if unchanged.
  const forwardEnv = Object.entries(options.env ?? {})
    .filter(([name, value]) => name.startsWith('GIT_') || name === 'LANGUAGE' || value !== process.env[name])
    .map(([name]) => name)
  const launch = wrapHostLaunch(command, args, { forwardEnv, flatpak: true })
  return spawn(launch.command, launch.args, options)
}

export function flatpakGit(): { locator: GitLocator; spawn: Spawn } {
  const locate = () =>
    findSpecificGit('git', { spawn: spawnOnHost }).catch((err: unknown) => {
      throw new UnableToFindGitError(err)
    })
  // The search runs once, and later calls share its result.
  return { locator: once(locate), spawn: spawnOnHost }
}
