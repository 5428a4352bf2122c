import { isPort } from '#common/remote/connection-config.ts'
import { announceMarker } from '#common/remote/server-files.ts'
import { isRecord, parseJson, textOf } from '#common/json/read.ts'
import { explainExit, withDetails } from '../command-errors.ts'
import type { RemoteChild } from '../remote-executor.ts'
import { followStages, ProgressReporter, type OnProgress, type StagedCommandOptions } from './staged-command.ts'
import { createStallDeadline, type StallDeadline } from './stall-deadline.ts'

/** What a server prints about itself once it is ready. */
export interface ServerAnnounce {
  port: number
  token: string
  /** The address at which the server listens; empty for the host's own loopback address. */
  host: string
  version: string
}

const standardTimeoutMs = 60_000
/** How much may stand before the server's line: start-up files of a shell may greet whoever signs in. */
const longestPreamble = 64 * 1024
const quotedLength = 200

/** Finds the line in which a server announces itself. Nothing as long as the line isn't complete. */
export function parseAnnounceLine(text: string): ServerAnnounce | undefined {
  const start = text.indexOf(`${announceMarker} `)
  const end = start < 0 ? -1 : text.indexOf('\n', start)
  if (end < 0) return undefined
  const content = text.slice(start + announceMarker.length + 1, end).trim()
  const fields = parseJson(content)
  if (fields === undefined) throw new Error(`Malformed ${announceMarker} line: ${content.slice(0, quotedLength)}`)
  if (!isRecord(fields) || !isPort(fields.port) || typeof fields.token !== 'string' || fields.token === '')
    throw new Error(`Missing required fields in ${announceMarker} line`)
  const { port, token, host, version } = fields
  return { port, token, host: textOf(host) ?? '', version: textOf(version) ?? '' }
}

export interface AnnounceWaitOptions {
  deadline?: StallDeadline
  onStage?: OnProgress
  signal?: AbortSignal | undefined
  /** The longest wait; without it there is no limit. */
  timeoutMs?: number
}

/** Waits until the command says that a server is ready. The command may go on after that. */
export async function waitForAnnounce(
  child: RemoteChild,
  { deadline, onStage = () => {}, signal, timeoutMs = standardTimeoutMs }: AnnounceWaitOptions,
): Promise<ServerAnnounce> {
  let timer: NodeJS.Timeout | undefined
  try {
    return await followStages<ServerAnnounce>(
      child,
      { deadline: deadline ?? createStallDeadline({ stallMs: Infinity }), signal, onStage },
      ({ output, errorTail }, settle, fail) => {
        if (!deadline) {
          const late = () => fail(new Error(`Timed out after ${timeoutMs}ms waiting for ${announceMarker}`))
          timer = setTimeout(late, timeoutMs)
        }
        const look = () => {
          try {
            const announce = parseAnnounceLine(output())
            if (announce) settle(announce)
            else if (output().length > longestPreamble)
              fail(new Error(`No ${announceMarker} in first ${longestPreamble} bytes of server stdout`))
          } catch (err) {
            fail(err)
          }
        }
        child.once('close', (code: number | null) => {
          look()
          const headline = `orvane-server exited with code ${code} before ready; stderr tail`
          const said = errorTail()
          const lost = explainExit(code, '')
          fail(new ServerStartError(withDetails(headline, said), explainedFailure(said) ?? (lost || undefined)))
        })
        return look
      },
    )
  } finally {
    clearTimeout(timer)
  }
}

/** A script that was to start a server has failed. */
export class ServerStartError extends Error {
  override readonly name = 'ServerStartError'
  /** What the script itself said about the failure, for the person. */
  readonly explanation: string | undefined

  constructor(message: string, explanation: string | undefined) {
    super(message)
    this.explanation = explanation
  }
}

/** The script's own error message with the lines that follow it, such as the end of the server's log. */
const explainedFailure = (errors: string) => /^ERROR: ([^]+)/m.exec(errors)?.[1]?.trim()

export type LaunchOptions = Pick<
  StagedCommandOptions,
  'stallMs' | 'ceilingMs' | 'label' | 'onProgress' | 'promptHold'
> & {
  signal?: AbortSignal | undefined
  /** Called once the host has begun to run the script: from here on it may have changed something there. */
  onScriptStarted?: () => void
}

/** Runs a script that starts a server, until the server is ready. */
export async function launchUntilAnnounce(
  child: RemoteChild,
  input: string | undefined,
  { stallMs, ceilingMs, label, onProgress, promptHold, signal, onScriptStarted }: LaunchOptions,
): Promise<ServerAnnounce> {
  const reporter = new ProgressReporter(onProgress)
  const deadline = createStallDeadline({ stallMs, ceilingMs, label, promptHold })
  const started = () => onScriptStarted?.()
  child.stdout?.once('data', started)
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  try {
    return await waitForAnnounce(child, { deadline, signal, onStage: (progress) => reporter.report(progress) })
  } finally {
    child.stdout?.off('data', started)
  }
}
