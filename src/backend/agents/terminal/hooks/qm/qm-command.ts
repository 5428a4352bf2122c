import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'

/** The maker's command-line tool, where this installation has one. */
export interface QmTool {
  path: string
  alpha: boolean
  env: Readonly<Record<string, string>>
}

export interface QmRun {
  source: string
  timeoutMs?: number
  env?: Readonly<Record<string, string>>
  /** A word among the arguments that must not stand in a log. */
  secret?: string
}

export interface QmOutcome {
  ok: boolean
  output: { message: string; stdout: string; stderr: string; code: number }
}

const standardTimeoutMs = 60_000

/** Runs the tool. Never fails. */
export async function runQm(tool: QmTool, args: string[], run: QmRun, logger: ScopedLogger): Promise<QmOutcome> {
  const { source, secret, timeoutMs = standardTimeoutMs } = run
  const redact = (text: string) => (secret ? text.replaceAll(secret, '[redacted]') : text)
  const all = tool.alpha ? [...args, '--alpha'] : args
  const env = { ...process.env, ...tool.env, ...run.env }
  const { stdout, stderr, exitCode: code, timedOut } = await runExecFile(tool.path, all, timeoutMs, { env })
  logger.debug('qm ran', { source, args: all.map(redact), code })
  const message = timedOut ? 'qm did not end in time' : `qm ended with code ${code}`
  return { ok: code === 0, output: { message, stdout: redact(stdout), stderr: redact(stderr), code } }
}
