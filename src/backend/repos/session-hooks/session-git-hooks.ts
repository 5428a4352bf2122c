/*
 * Builds the environment that makes git, when an agent's session runs it, leave a breadcrumb after
 * a checkout, without writing to the repository's configuration. Creating the object starts the
 * repair of the breadcrumb script and the pruning of old breadcrumbs, and each request for an
 * environment waits for both. A request first becomes a plan: a configured hook where the probe
 * finds support, else a shared folder of wrapper scripts named by `core.hooksPath`. The plan is
 * then turned into session variables and git configuration entries that take the caller's own
 * entries into account.
 */
import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { shellQuote } from '#common/text/shell-quote.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { configEnvironment, type Environment } from '../facade/config-environment.ts'
import { ensureScript } from '../files/ensure-script.ts'
import { pruneBreadcrumbs } from './breadcrumbs.ts'
import { breadcrumbScript, frequentHookNames, gitHookNames, hookWrapperScript } from './hook-scripts.ts'

interface HookedSession {
  sessionId: string
  repoId: string
  worktreeId: string
  taskId?: string | null
  worktreePath: string
}

interface HookFolders {
  /** Once held a copy of all scripts for each session. What still runs with one keeps it. */
  sessionHooksRoot: string
  breadcrumbDir: string
  /** The folder of the scripts that all sessions run: what they need to know of one stands in its environment. */
  sharedDir: string
  breadcrumbScriptPath: string
  log: ScopedLogger
}

export interface HookProbes {
  readOriginalHooksPath: (worktreePath: string) => Promise<string | undefined>
  /** Where the person's own hooks are, configured or not. */
  findHooksFolder: (worktreePath: string) => Promise<string>
  supportsConfigHooks: (worktreePath: string) => Promise<boolean>
}

type HookPlan = Omit<HookedSession, 'worktreePath'> & { breadcrumbDir: string; baseEnv: Environment } & (
    | { mode: 'config-hook'; command: string }
    | { mode: 'hooks-dir'; hooksDir: string; originalHooksPath: string | undefined }
  )

/** Makes an agent's own git leave a breadcrumb for each checkout, through its environment alone. */
export interface SessionGitHooks {
  acpWorktreeHooks: HookFolders
  /** What to add to the environment of an agent, in a terminal or a chat; empty where hooks cannot be installed. */
  terminalWorktreeHookEnv(session: HookedSession, baseEnv: Environment): Promise<Record<string, string>>
}

const configHookName = 'orvane-breadcrumb'

export function createSessionGitHooks({
  dataDir,
  log,
  sessionIdsThatMayStillRun,
  ...probes
}: HookProbes & {
  dataDir: string
  log: ScopedLogger
  sessionIdsThatMayStillRun: () => Iterable<string>
}): SessionGitHooks {
  const sharedDir = join(dataDir, 'git-hooks', 'shared')
  const folders: HookFolders = {
    sessionHooksRoot: join(dataDir, 'git-hooks', 'sessions'),
    breadcrumbDir: join(dataDir, 'git-hooks', 'breadcrumbs'),
    sharedDir,
    breadcrumbScriptPath: join(sharedDir, 'leave-breadcrumb'),
    log,
  }

  // The ids are asked for only after the listing, so a folder made later is in neither and stays.
  // Folders go one after the other.
  async function pruneSessionFolders(): Promise<void> {
    const names = (await unlessMissing(readdir(folders.sessionHooksRoot))) ?? []
    if (names.length === 0) return
    const kept = new Set(sessionIdsThatMayStillRun())
    for (const name of names)
      if (!kept.has(name)) await rm(join(folders.sessionHooksRoot, name), { recursive: true, force: true })
  }

  // Neither part rejects: a failed repair is logged and pruning swallows its errors, so waiting
  // for them cannot keep a session from its environment.
  const prepared = Promise.all([
    ensureScript(folders.breadcrumbScriptPath, breadcrumbScript).catch((err: unknown) =>
      log.warn('failed to repair the shared worktree hooks dir', { err }),
    ),
    pruneBreadcrumbs(folders.breadcrumbDir),
  ])
  // After years there are more than a million files, and nobody waits for them.
  pruneSessionFolders().catch((err: unknown) => log.warn('failed to prune the session hooks dirs', { err }))

  return {
    acpWorktreeHooks: folders,
    async terminalWorktreeHookEnv(session, baseEnv) {
      await prepared
      const plan = await planSessionHooks({ ...session, baseEnv }, folders, probes)
      return plan ? sessionHookEnv(plan) : {}
    },
  }
}

/**
 * Gives undefined only when the wrapper folder cannot be made ready; the caller then adds nothing
 * to the environment.
 */
async function planSessionHooks(
  { worktreePath, ...session }: HookedSession & { baseEnv: Environment },
  { sharedDir, breadcrumbDir, breadcrumbScriptPath, log }: HookFolders,
  probes: HookProbes,
): Promise<HookPlan | undefined> {
  const command = `sh ${shellQuote(breadcrumbScriptPath)}`
  // A probe that fails counts as no support, which leads to the wrapper folder.
  if (await probes.supportsConfigHooks(worktreePath).catch(() => false))
    return { ...session, breadcrumbDir, mode: 'config-hook', command }

  let hooksDir: string
  // Only the `post-checkout` wrapper gets a first line. `"$@"` hands on git's arguments, the third
  // of which the breadcrumb script tests.
  const scriptOf = (name: string) =>
    hookWrapperScript(name, name === 'post-checkout' ? `${command} "$@" 2>/dev/null` : '')
  try {
    const ownHooks = await probes.findHooksFolder(worktreePath)
    const frequent = frequentHookNames.filter((name) => existsSync(join(ownHooks, name)))
    // The name tells which frequent hooks the folder holds: `hooks` for none,
    // `hooks-with-reference-transaction` for one. Repositories with different needs therefore
    // never share a folder, and no session pays for a wrapper that only another one needs.
    hooksDir = join(sharedDir, ['hooks', ...frequent].join('-with-'))
    // Other hooks always get a wrapper, which looks for the person's hook when it runs. A frequent
    // hook added later is only noticed when the next environment is made.
    const names = gitHookNames.filter((name) => !frequentHookNames.includes(name) || frequent.includes(name))
    await Promise.all(names.map((name) => ensureScript(join(hooksDir, name), scriptOf(name))))
  } catch (err) {
    log.warn('failed to materialize session hooks; worktree attribution skipped', { sessionId: session.sessionId, err })
    return undefined
  }
  // Undefined is no failure: the wrapper then asks git for the hooks folder itself.
  const originalHooksPath = await probes.readOriginalHooksPath(worktreePath).catch(() => undefined)
  return { ...session, breadcrumbDir, mode: 'hooks-dir', hooksDir, originalHooksPath }
}

function sessionHookEnv(plan: HookPlan): Record<string, string> {
  // The wrapper takes `core.hooksPath` out again only if it is the last entry, so nothing may be
  // added after it.
  const entries: [string, string][] =
    plan.mode === 'hooks-dir'
      ? [['core.hooksPath', plan.hooksDir]]
      : [
          [`hook.${configHookName}.command`, plan.command],
          [`hook.${configHookName}.event`, 'post-checkout'],
          [`hook.${configHookName}.parallel`, 'true'],
        ]
  // Spreading a null, empty or false value adds no key, so a session without a task gets no
  // `ORVANE_TASK_ID`.
  return {
    ORVANE_SESSION_ID: plan.sessionId,
    ORVANE_REPO_ID: plan.repoId,
    ORVANE_WORKTREE_ID: plan.worktreeId,
    ...(plan.taskId && { ORVANE_TASK_ID: plan.taskId }),
    ORVANE_BREADCRUMB_DIR: plan.breadcrumbDir,
    ...(plan.mode === 'hooks-dir' && plan.originalHooksPath && { ORVANE_ORIGINAL_HOOKS_PATH: plan.originalHooksPath }),
    ...configEnvironment(entries, plan.baseEnv),
  }
}
