import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { mainRepositoryOfWorktree } from '#backend/agents/adapters/shared/linked-worktree.ts'
import { withLockDirectory } from '#backend/agents/adapters/shared/lock-directory.ts'
import { resolveSymbolicLinks } from '#backend/agents/adapters/shared/symbolic-links.ts'
import { readOutsideText, readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { claudeConfigPath } from '../home.ts'
import { credentialsPath } from '../sign-in/credentials.ts'
import { hasSignInVariables } from '../sign-in/methods.ts'

interface Change {
  outcome: 'unchanged' | 'written' | 'write-failed' | 'unreadable'
  code?: string
  lockContended?: true
}

/** Our own writers take turns here, so that none of them gives up waiting for the file's lock. */
const writers = createKeyedQueue()

/** Undefined for a file that is missing, unreadable or no object. */
export function readJsonObject(path: string): JsonRecord | undefined {
  try {
    return recordOf(parseJson(readOutsideTextSync(path)))
  } catch {
    return undefined
  }
}

export const readClaudeConfig = (env: Environment) => readJsonObject(claudeConfigPath(env))

/**
 * Changes the configuration. The program writes this file too, so it is read again under the program's own lock. `edit`
 * answers what to write, or undefined for no change.
 */
export function changeConfig(path: string, edit: (config: JsonRecord) => JsonRecord | undefined): Promise<Change> {
  const change = async (): Promise<Change> => {
    let outcome: Change['outcome'] = 'unreadable'
    try {
      const config = recordOf(parseJson((await unlessMissing(readOutsideText(path))) ?? '{}'))
      if (!config) return { outcome }
      const edited = edit(config)
      if (!edited) return { outcome: 'unchanged' }
      outcome = 'write-failed'
      await replaceFile(resolveSymbolicLinks(path), JSON.stringify(edited, null, 2), 0o600)
      return { outcome: 'written' }
    } catch (err) {
      return { outcome, ...withoutUndefined({ code: codeOf(err) }) }
    }
  }
  return writers.run(path, async () => {
    // If this fails, so does the write, and that is reported.
    await mkdir(dirname(path), { recursive: true }).catch(() => {})
    const { result, contended } = await withLockDirectory(`${path}.lock`, change)
    const hasTriedToWrite = result.outcome === 'written' || result.outcome === 'write-failed'
    return contended && hasTriedToWrite ? { ...result, lockContended: true } : result
  })
}

export async function markOnboardingComplete(env: Environment) {
  const path = claudeConfigPath(env)
  if (readJsonObject(path)?.hasCompletedOnboarding === true) return { path, outcome: 'already-onboarded' as const }
  const { outcome, lockContended } = await changeConfig(path, (config) =>
    config.hasCompletedOnboarding === true ? undefined : { ...config, hasCompletedOnboarding: true },
  )
  const told = outcome === 'unchanged' ? 'already-onboarded' : outcome === 'written' ? outcome : 'write-failed'
  return { path, outcome: told, ...(lockContended && { lockContended }) } as const
}

/**
 * Whether the program would show its first-run screens to somebody who is signed in. Whoever isn't needs those screens:
 * they are the way to sign in.
 */
export function checkOnboardingNeeded(env: Environment) {
  const path = claudeConfigPath(env)
  const config = readJsonObject(path)
  if (config?.hasCompletedOnboarding === true) return { path, outcome: 'already-onboarded' } as const
  const isSignedIn = Boolean(config?.oauthAccount) || existsSync(credentialsPath(env)) || hasSignInVariables(env)
  return { path, outcome: isSignedIn ? 'pending' : 'skipped' } as const
}

export function projectKeyOf(folder: string): string {
  const path = realPathSoFar(resolve(folder)).normalize()
  return process.platform === 'win32' ? path.replaceAll('\\', '/') : path
}

function projectOf(config: JsonRecord | undefined, folder: string): JsonRecord | undefined {
  const projects = recordOf(config?.projects)
  return recordOf(projects?.[projectKeyOf(folder)]) ?? recordOf(projects?.[folder])
}

export const isFolderTrusted = (env: Environment, folder: string) =>
  projectOf(readClaudeConfig(env), folder)?.hasTrustDialogAccepted === true

/** Marks a folder as trusted, so that the program doesn't ask. Only for a folder that the person trusts in Orvane. */
export async function trustFolderForClaude(env: Environment, folder: string) {
  const repository = mainRepositoryOfWorktree(folder)
  const about = { path: claudeConfigPath(env), ...(repository && { cliKey: projectKeyOf(repository) }) }
  if (isFolderTrusted(env, folder)) return { ...about, outcome: 'already-trusted' as const }
  const { outcome, ...details } = await changeConfig(about.path, (config) => {
    const project = projectOf(config, folder)
    if (project?.hasTrustDialogAccepted === true) return undefined
    const trusted = { ...project, hasTrustDialogAccepted: true, hasCompletedProjectOnboarding: true }
    return { ...config, projects: { ...recordOf(config.projects), [projectKeyOf(folder)]: trusted } }
  })
  return { ...about, ...details, outcome: outcome === 'unchanged' ? ('already-trusted' as const) : outcome }
}
