/*
 * Turns the text a cleanup script prints into typed results. The parser goes through the lines
 * once and gathers status lines and decoded blobs into a report; the outcome functions and the
 * reader of the remains then pick their own step out of it. A step that left no status line comes
 * out as failed, unknown or without a value, so output that was cut short doesn't pass for a
 * success. The server's JSON is taken apart field by field, with defaults for what is absent.
 */
import { isRecord, parseJson, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import type {
  CleanupOutcome,
  CleanupRunResult,
  DaemonAgentSession,
  DaemonUsage,
  HostPartState,
  HostRemains,
} from '#common/remote/cleanup-report.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** What a run of a script came to. */
export interface ScriptRunResult {
  status: 'ok' | 'failed'
  /** What the script wrote, also when it failed. */
  stdout: string
  warning?: string
}

export interface CleanupScriptReport {
  /** Null for what is no output of the script. */
  proto: 'v1' | null
  /**
   * By operation name; a later line for the same operation replaces the earlier one. The fields
   * are the words left after `op` and `status`.
   */
  ops: ReadonlyMap<string, { status: string; fields: Readonly<Record<string, string>> }>
  /** Decoded, by tag. */
  blobs: ReadonlyMap<string, string>
  /** The script came to its end. */
  done: boolean
}

export function parseCleanupOutput(text: string): CleanupScriptReport {
  const ops = new Map<string, { status: string; fields: Record<string, string> }>()
  const blobs = new Map<string, string>()
  let proto: CleanupScriptReport['proto'] = null
  let done = false
  let open: { tag: string; lines: string[] } | undefined

  // The carriage return goes first, because the exact comparisons with the markers below would
  // miss a line that ends in one.
  for (const line of text.split('\n').map((each) => each.replace(/\r$/, ''))) {
    const begin = /^ORVANE_BLOB_BEGIN tag=(\S+)\s*$/.exec(line)?.[1]
    const end = /^ORVANE_BLOB_END tag=(\S+)\s*$/.exec(line)?.[1]
    // While a blob is open, every line but a begin or an end is its content, even `ORVANE_DONE`. A
    // blob that never ends therefore leaves `done` false, and a second begin discards the first
    // blob.
    if (begin !== undefined) open = { tag: begin, lines: [] }
    else if (open && end !== undefined) {
      // Only an end with the same tag stores the blob; another tag drops it. The base64 may be
      // wrapped over several lines, so they are joined before decoding.
      if (end === open.tag) blobs.set(end, Buffer.from(open.lines.join(''), 'base64').toString('utf8'))
      open = undefined
    } else if (open) open.lines.push(line)
    else if (line === 'ORVANE_PROTO v1') proto = 'v1'
    else if (line === 'ORVANE_DONE') done = true
    else if (/^ORVANE_OP\s/.test(line)) {
      // `ORVANE_OP op=uninstall status=skipped reason=daemon_in_use` gives the status `skipped`
      // and the fields `{ reason: 'daemon_in_use' }`. Without a status word the operation counts
      // as failed.
      const { op, status = 'failed', ...fields } = readWords(line)
      if (op !== undefined) ops.set(op, { status, fields })
    }
  }
  return { proto, ops, blobs, done }
}

const readWords = (line: string): Record<string, string> =>
  Object.fromEntries(
    line.split(/\s+/).flatMap((word) => {
      // Splits at the first `=`, so `a=b=c` becomes `a` with `b=c`. A word without one, like
      // `ORVANE_OP` itself, yields nothing.
      const [, key, value] = /^([^=]+)=(.*)$/.exec(word) ?? []
      return key === undefined ? [] : [[key, value!]]
    }),
  )

type Run = Pick<ScriptRunResult, 'warning'>

const outcome = (status: CleanupOutcome['status'], warning: string | undefined): CleanupOutcome => ({
  status,
  ...(warning && { warning }),
})

/**
 * These blobs hold what a step wrote to its error output. Blank text becomes undefined, so that
 * the `??` chains of the callers move on to their next text.
 */
const warningOf = ({ blobs }: CleanupScriptReport, step: string) => blobs.get(`warn_${step}`)?.trim() || undefined

export function authorizedKeysOutcome(report: CleanupScriptReport, run: Run): CleanupOutcome {
  const status = report.ops.get('authorized_keys')?.status
  const said = warningOf(report, 'authorized_keys')
  if (status === 'ok' || status === 'not-found') return outcome(status, said)
  // The run's own warning serves only where the step left no status at all; the step's error text
  // goes before both.
  const fallback = status ? `authorized_keys cleanup reported status=${status}` : run.warning
  return outcome('failed', said ?? fallback ?? 'authorized_keys cleanup did not run')
}

export function usageProbeOutcome(report: CleanupScriptReport): NonNullable<CleanupRunResult['usage']> {
  const status = report.ops.get('probe_usage')?.status
  const said = warningOf(report, 'probe_usage')
  const none = (warning: string | undefined) => ({ value: null, ...(warning && { warning }) })
  if (!status) return none(said ?? 'daemon usage probe did not run')
  // No server to ask is an ordinary answer, so error output of the step is dropped here instead of
  // becoming a warning.
  if (status === 'unavailable') return { value: null }
  const json = status === 'ok' ? report.blobs.get('usage_json') : undefined
  // Reached by any other status, and by an `ok` whose blob was lost.
  if (json === undefined) return none(said)
  try {
    return { value: readDaemonUsage(JSON.parse(json)) }
  } catch (err) {
    return none(`Failed to parse daemon usage response: ${errorMessage(err)}`)
  }
}

export function uninstallOutcome(report: CleanupScriptReport, run: Run, forced: boolean): CleanupOutcome {
  const { status, fields } = report.ops.get('uninstall') ?? {}
  const said = warningOf(report, 'uninstall')
  if (!status) return outcome('failed', said ?? run.warning ?? 'uninstall did not run')
  if (status === 'ok') return outcome('ok', said)
  if (status !== 'skipped') return outcome('failed', said ?? `uninstall reported status=${status}`)
  // Only a skip for use gets the standard sentence, and only when the person didn't force the
  // removal.
  const isInUse = fields?.reason === 'daemon_in_use' && !forced
  return outcome('skipped', said ?? (isInUse ? leftRunning : undefined))
}

/** The script looks after its last step. Nothing is known of a part that it doesn't name. */
export function readRemains({ ops }: CleanupScriptReport): HostRemains {
  const { server, data, processes, key } = ops.get('look')?.fields ?? {}
  const read = (state: string | undefined): HostPartState => (state === 'there' || state === 'gone' ? state : 'unknown')
  return { server: read(server), data: read(data), processes: read(processes), key: read(key) }
}

const leftRunning =
  'Left the Orvane server running on the remote because it reports active sessions or other connected clients.'

/** A server of another version may leave anything out. */
export function readDaemonUsage(value: unknown): DaemonUsage {
  const { agentSessions, connectedClients, busyTerminals } = recordOf(value) ?? {}
  const programs = Array.isArray(busyTerminals) ? busyTerminals.filter((name) => typeof name === 'string') : []
  return {
    agentSessions: recordsOf(agentSessions).flatMap((session): DaemonAgentSession[] => {
      const { id, label, adapterName, worktreePath, createdAt, taskId, isResting } = session
      // A session without an id is left out, while a client without one stays with an empty id, so
      // the number of clients is kept.
      if (typeof id !== 'string') return []
      return [
        {
          id,
          label: textOf(label) ?? '',
          adapterName: textOf(adapterName) ?? '',
          worktreePath: textOf(worktreePath) ?? '',
          createdAt: Number(createdAt) || 0,
          ...(typeof taskId === 'string' && { taskId }),
          ...(isResting === true && { isResting }),
        },
      ]
    }),
    connectedClients: recordsOf(connectedClients).map(({ id, label }) => ({
      id: textOf(id) ?? '',
      label: textOf(label) ?? '',
    })),
    ...(programs.length > 0 && { busyTerminals: programs }),
  }
}

/** What a server says that it runs; undefined for what is no answer of one. */
export function parseDaemonUsage(text: string): DaemonUsage | undefined {
  const value = parseJson(text)
  return isRecord(value) ? readDaemonUsage(value) : undefined
}
