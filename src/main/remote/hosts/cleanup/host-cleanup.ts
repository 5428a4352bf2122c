/*
 * Builds shell scripts, runs them on a host over ssh or in a WSL distribution, and turns what they
 * print into outcomes. `createHostCleanup` picks the way by the connection's `hostAccess`; ssh
 * runs go through `runOnHost`, which borrows a live connection for the length of one script.
 * Cleanups and `look` trust the parsed output first: `report.proto` tells whether the host
 * answered in the expected form, and without it the remains count as unknown, unless WSL says that
 * the distribution is missing. The closures share the desktop id and the two ways of opening a
 * host, but keep no state between calls.
 */
import {
  unknownRemains,
  type CleanupOptions,
  type CleanupOutcome,
  type CleanupRunResult,
  type DaemonUsageProbe,
  type HostRemains,
} from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { WslCommandExecutor } from '#backend/remote/connect/wsl/wsl-executor.ts'
import type { RemoteExecutor } from '#backend/remote/remote-executor.ts'
import { keyCommentOf } from '../keys/generated-keys.ts'
import {
  authorizedKeysOutcome,
  parseCleanupOutput,
  parseDaemonUsage,
  readRemains,
  uninstallOutcome,
  usageProbeOutcome,
  type CleanupScriptReport,
  type ScriptRunResult,
} from './cleanup-output.ts'
import {
  buildAuthorizedKeysRemovalScript,
  buildCombinedCleanupScript,
  buildUsageProbeScript,
  usageUnanswered,
  usageUnavailable,
} from './cleanup-scripts.ts'
import { runSshScript, type ScriptRunOptions } from './run-script.ts'

/**
 * Limit for `runScript`, and so for `look` and the usage probe. Key removal passes no limit and
 * gets the standard one of `runSshScript`.
 */
const probeLimitMs = 15_000
/** Agents may take half a minute to end. */
const cleanupLimitMs = 120_000

type ShellHost = Pick<RemoteExecutor, 'execFile'>

/** Takes back what connections left on their hosts. Every failure is an outcome with a warning for the person. */
export interface HostCleanup {
  /** `dirName` is the server's folder below the home folder. */
  runCleanup(
    config: ConnectionConfig,
    options: CleanupOptions,
    password?: string,
    dirName?: string,
  ): Promise<CleanupRunResult>
  /**
   * Answers an empty result for a connection that isn't of type `ssh`, so callers who don't know
   * the type use `runCleanup`.
   */
  runSshCleanup: HostCleanup['runCleanup']
  /** @uncalled */
  runWslCleanup(executor: ShellHost, options: CleanupOptions, dirName?: string): Promise<CleanupRunResult>
  /** What Orvane has on the host now. */
  look(config: ConnectionConfig, password?: string, dirName?: string): Promise<HostRemains>
  /**
   * Needs no `dirName`, since the key is found by its comment alone. Answers `skipped` where there
   * is no SSH host.
   */
  removeAuthorizedKeyOverSsh(config: ConnectionConfig, password?: string): Promise<CleanupOutcome>
  /**
   * A null `usage` has two meanings: with `isUnanswered` a server runs but stayed silent, without
   * it no usage could be had.
   */
  probeRemoteDaemonUsage(config: ConnectionConfig, password?: string, dirName?: string): Promise<DaemonUsageProbe>
  /** Runs a script in the host's `sh`. Undefined where no commands can be run. */
  runScript(config: ConnectionConfig, script: string, password?: string): Promise<ScriptRunResult | undefined>
}

export interface HostCleanupOptions {
  /**
   * Goes into the key comment and into the cleanup and probe scripts, so it must be the same id
   * under which the host was set up.
   */
  desktopId: string
  joinHost: JoinHost
  /**
   * Left out, it opens a `WslCommandExecutor`. It is called anew for each run, with a distribution
   * name that isn't empty.
   */
  openWsl?: (distro: string) => ShellHost
}

/** Holds what leads to the host already, as for a window. Nothing when nobody is connected. */
export type JoinHost = (
  config: ConnectionConfig,
) => Promise<{ controlPath?: string; release(): Promise<void> } | undefined>

export function createHostCleanup({
  desktopId,
  joinHost,
  openWsl = (distro) => new WslCommandExecutor(distro),
}: HostCleanupOptions): HostCleanup {
  /** Nobody is asked again for what a window has signed in with. */
  async function runOnHost(
    config: ConnectionConfig,
    script: string,
    options: ScriptRunOptions,
  ): Promise<ScriptRunResult> {
    // Stands before the `try`: if joining fails, there is nothing to release and the error goes to
    // the caller.
    const live = await joinHost(config)
    try {
      // The `await` matters: a bare `return` of the promise would run `finally` at once and
      // release the connection under the running script.
      return await runSshScript(config, script, { ...options, controlPath: live?.controlPath })
    } finally {
      // With nobody connected `live` is undefined: nothing is released, and ssh has signed in by
      // itself with the given password.
      await live?.release()
    }
  }

  async function runScript(
    config: ConnectionConfig,
    script: string,
    password?: string,
  ): Promise<ScriptRunResult | undefined> {
    // Undefined means that no command was started, which callers must tell apart from a run that
    // failed.
    switch (connectionKinds[config.type].hostAccess) {
      case 'none':
        return undefined
      case 'wsl': {
        if (!config.wslDistro) return undefined
        const { stdout, stderr, exitCode } = await openWsl(config.wslDistro).execFile(
          'sh',
          ['-c', script],
          probeLimitMs,
        )
        if (exitCode === 0) return { status: 'ok', stdout }
        // Keeps `stdout` on failure, as `look` still searches it for a report or for the message
        // of a missing distribution. An exit code of 7 with nothing on stderr gives "wsl.exe
        // exited with 7".
        return { status: 'failed', stdout, warning: stderr.trim() || `wsl.exe exited with ${exitCode}` }
      }
      case 'ssh':
        return config.sshHost ? runOnHost(config, script, { timeoutMs: probeLimitMs, password }) : undefined
    }
  }

  async function runSshCleanup(
    config: ConnectionConfig,
    { authorizedKeys, uninstall, forceUninstall }: CleanupOptions,
    password?: string,
    dirName?: string,
  ): Promise<CleanupRunResult> {
    // An empty result says that nothing was tried, either for want of an SSH host or because
    // neither part was asked for.
    if (config.type !== 'ssh' || !config.sshHost || (!authorizedKeys && !uninstall)) return {}
    // A forced uninstall goes ahead whatever the server is doing, so its usage isn't asked for or
    // reported.
    const probeUsage = uninstall && !forceUninstall
    const keyComment = keyCommentOf(config, desktopId)
    // The key comment is passed even when the key is to stay; only `authorizedKeys` orders its
    // removal. The server is handled in the same script, so one sign-in does for both.
    const script = buildCombinedCleanupScript({
      keyComment,
      authorizedKeys: authorizedKeys ? { comment: keyComment } : null,
      probeUsage,
      uninstall: uninstall ? { force: forceUninstall } : null,
      ...(dirName && { dirName }),
      desktopId,
    })
    const run = await runOnHost(config, script, { timeoutMs: cleanupLimitMs, password })
    // Parsed before the status is looked at: a script that ended with an error may still have
    // printed a full report, and that says more than the exit code.
    const report = parseCleanupOutput(run.stdout)
    if (!report.proto) {
      // The warning of the run comes first, as it names the cause. The other texts serve runs
      // without one: exit code 0 with nothing but a greeting on stdout gives "ssh returned without
      // emitting cleanup output".
      const message =
        run.warning ??
        (run.status === 'ok'
          ? 'ssh returned without emitting cleanup output'
          : 'ssh did not produce structured cleanup output')
      const failed = { status: 'failed', warning: message } as const
      // Each part that was asked for gets the same message, and the others stay absent. With
      // `authorizedKeys` alone, the result has no `uninstall` and no `usage`.
      return {
        ...(authorizedKeys && { authorizedKeys: failed }),
        ...(probeUsage && { usage: { value: null, warning: message } }),
        ...(uninstall && { uninstall: failed }),
        transportWarning: message,
        remains: unknownRemains,
      }
    }
    return {
      remains: readRemains(report),
      ...(authorizedKeys && { authorizedKeys: authorizedKeysOutcome(report, run) }),
      ...(uninstall && describeUninstall(report, run, forceUninstall)),
    }
  }

  // Only the server is dealt with here; `authorizedKeys` in the options has no effect, as no key
  // is involved.
  async function runWslCleanup(
    executor: ShellHost,
    { uninstall, forceUninstall }: CleanupOptions,
    dirName?: string,
  ): Promise<CleanupRunResult> {
    if (!uninstall) return {}
    const script = buildCombinedCleanupScript({
      keyComment: null,
      authorizedKeys: null,
      probeUsage: !forceUninstall,
      uninstall: { force: forceUninstall },
      ...(dirName && { dirName }),
      desktopId,
    })
    const { stdout, stderr, exitCode } = await executor.execFile('sh', ['-c', script], cleanupLimitMs)
    const report = parseCleanupOutput(stdout)
    const said = stderr.trim()
    // As over ssh, a readable report wins over the exit code. What stood on stderr travels along
    // as the warning.
    if (report.proto) {
      const run: ScriptRunResult = { status: exitCode === 0 ? 'ok' : 'failed', stdout, ...(said && { warning: said }) }
      return { remains: readRemains(report), ...describeUninstall(report, run, forceUninstall) }
    }
    const warning = said || `wsl.exe exited with ${exitCode}`
    // Must come before the general failure: with the distribution gone, everything in it is gone
    // too, so the answer is `not-found` and not `failed` with unknown remains. Both streams are
    // searched for the message.
    if (isMissingDistro(warning) || isMissingDistro(stdout)) {
      return { uninstall: { status: 'not-found', warning }, transportWarning: warning, remains: nothingRemains }
    }
    return {
      ...(!forceUninstall && { usage: { value: null, warning } }),
      uninstall: { status: 'failed', warning },
      transportWarning: warning,
      remains: unknownRemains,
    }
  }

  return {
    async runCleanup(config, options, password, dirName) {
      switch (connectionKinds[config.type].hostAccess) {
        case 'ssh':
          return runSshCleanup(config, options, password, dirName)
        case 'wsl':
          return config.wslDistro ? runWslCleanup(openWsl(config.wslDistro), options, dirName) : {}
        case 'none':
          return {}
      }
    },
    runSshCleanup,
    runWslCleanup,

    // Uses the cleanup script with every action switched off, which leaves the report of what
    // remains.
    async look(config, password, dirName) {
      const isSsh = connectionKinds[config.type].hostAccess === 'ssh'
      const script = buildCombinedCleanupScript({
        keyComment: isSsh ? keyCommentOf(config, desktopId) : null,
        authorizedKeys: null,
        probeUsage: false,
        uninstall: null,
        ...(dirName && { dirName }),
        desktopId,
      })
      const run = await runScript(config, script, password)
      // Undefined where the connection has no shell, or lacks its host or distribution: there is
      // no place where anything could remain.
      if (!run) return nothingRemains
      // A missing warning turns into the text "undefined" here, which matches neither pattern.
      if (isMissingDistro(`${run.warning}${run.stdout}`)) return nothingRemains
      const report = parseCleanupOutput(run.stdout)
      return report.proto ? readRemains(report) : unknownRemains
    },

    async removeAuthorizedKeyOverSsh(config, password) {
      if (config.type !== 'ssh' || !config.sshHost) return { status: 'skipped' }
      const script = buildAuthorizedKeysRemovalScript(keyCommentOf(config, desktopId))
      const { status, stdout, warning } = await runOnHost(config, script, { password })
      if (status === 'failed') return { status, ...(warning && { warning }) }
      // Looks for the marker on a line of its own, so greetings around it do no harm, and allows a
      // carriage return before the line's end. "Welcome\nORVANE_STATUS=not-found\r\n" gives
      // `not-found`.
      const found = /^ORVANE_STATUS=(ok|not-found)\r?$/m.exec(stdout)?.[1] as 'ok' | 'not-found' | undefined
      return found
        ? { status: found }
        : { status: 'failed', warning: 'authorized_keys cleanup returned no status marker' }
    },

    async probeRemoteDaemonUsage(config, password, dirName) {
      const run = await runScript(config, buildUsageProbeScript(desktopId, dirName), password)
      // Only a run that ended well is read. A failed one passes on its warning, and a host without
      // a shell gives a bare null.
      if (run?.status === 'ok') return readProbe(run.stdout)
      return { usage: null, ...(run?.warning && { warning: run.warning }) }
    },
    runScript,
  }
}

/**
 * Shared by the ssh and the WSL cleanup, so that both leave out `usage` in the same case: when the
 * uninstall was forced.
 */
const describeUninstall = (
  report: CleanupScriptReport,
  run: ScriptRunResult,
  isForced: boolean,
): Pick<CleanupRunResult, 'usage' | 'uninstall'> => ({
  ...(!isForced && { usage: usageProbeOutcome(report) }),
  uninstall: uninstallOutcome(report, run, isForced),
})

/**
 * Reads the last line alone: "Welcome\n" followed by an answer gives that answer. Splitting yields
 * at least one element, so empty output is read as an empty line.
 */
function readProbe(stdout: string): DaemonUsageProbe {
  // Start files of the host's shell may have printed something before.
  const answer = stdout.trim().split('\n').at(-1)!
  if (answer === usageUnavailable) return { usage: null }
  // An answer that yields no usage ends like a server that stayed silent: null, marked as
  // unanswered, with a warning.
  const usage = answer === usageUnanswered ? undefined : parseDaemonUsage(answer)
  return usage
    ? { usage }
    : { usage: null, isUnanswered: true, warning: 'The server on the host runs, but did not answer.' }
}

const nothingRemains: HostRemains = { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' }

/**
 * Whether WSL says that a distribution is missing, also where Windows speaks another language: newer versions add the
 * name of the error.
 */
const isMissingDistro = (text: string) => /WSL_E_DISTRO_NOT_FOUND|no distribution with the supplied name/i.test(text)
