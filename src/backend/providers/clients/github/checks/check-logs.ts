import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { CheckLogAnswer } from '#common/providers/pull-request-activity.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { isTransientProviderFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import type { GitHubRequests } from '../app/requesters.ts'
import { mapSettled } from '../app/settled-items.ts'
import { lookUpAll } from '../host/read.ts'
import { warn } from '../host/transport.ts'
import type { CheckRunReference } from '../model/check-runs.ts'
import { readBoundedTail, toLogTail } from './log-tail.ts'

const jobLogConcurrency = 4
export const tailBytes = 256 * 1024
/** The largest log that is read from a storage without support for ranges. */
const mostLogBytes = 256 * 1024 * 1024

const noLog: CheckLogAnswer = { unavailable: 'no-log' }

export interface CheckReference {
  owner: string
  repo: string
  ref: CheckRunReference
}

/** The last lines of each check's log, in the order of the checks. */
export async function getCheckRunLogs(
  github: GitHubRequests,
  references: readonly CheckReference[],
  tailLines: number,
): Promise<SettledItem<CheckLogAnswer>[]> {
  const jobs = references.flatMap(({ owner, repo, ref }) =>
    ref.kind === 'actions-job' ? { owner, repo, job_id: Number(ref.jobId) } : [],
  )
  const nodeIds = references.flatMap(({ ref }) => (ref.kind === 'check-run' ? ref.nodeId : []))
  const [jobLogs, outputs] = await Promise.all([
    mapSettledWithConcurrency(jobs, jobLogConcurrency, (job) => readJobLog(github, job, tailLines)),
    readCheckRunOutputs(github, nodeIds, tailLines),
  ])
  throwIfCancelled(github.call.signal)
  const answers = { 'actions-job': jobLogs, 'check-run': outputs, status: [] }
  return references.map(({ ref }) => answers[ref.kind].shift() ?? { status: 'fulfilled', value: noLog })
}

type Job = { owner: string; repo: string; job_id: number }

/**
 * Reads the end of a log, which can have hundreds of megabytes. A request for one byte tells the size, and then only
 * the end is fetched.
 */
async function readJobLog(github: GitHubRequests, job: Job, tailLines: number): Promise<CheckLogAnswer> {
  let answer
  try {
    // Followed by hand: the storage is another service, which takes ranges and must not see the token.
    answer = await github.rest('GET /repos/{owner}/{repo}/actions/jobs/{job_id}/logs', job, {
      redirect: 'manual',
      deferFailure: true,
    })
  } catch (error) {
    if (ProviderNotFoundError.is(error) || (await isUnfinishedJob(github, job, error))) return noLog
    throw error
  }
  const { location } = answer.headers
  if (answer.status !== 302 || !location) {
    throw new Error(`GitHub answered ${answer.status} without a job log location`)
  }

  let response = await readStorage(github, location, '0-0')
  let start = 0
  if (response?.status === 206) {
    const size = /\/(\d+)$/.exec(response.headers.get('content-range') ?? '')?.[1]
    // Read and not cancelled, which would cost the connection that the next request needs.
    await readBoundedTail(response.body, 1, tailBytes)
    if (size === undefined) throw new Error('GitHub job log storage answered without the log size')
    start = Math.max(0, Number(size) - tailBytes)
    response = Number(size) === 0 ? undefined : await readStorage(github, location, `${start}-`)
  }
  if (!response) return noLog

  const tail = await readBoundedTail(response.body, tailBytes, mostLogBytes)
  if (!tail) throw new Error('GitHub job log storage answered a log that is too large to read whole')
  if (tail.bytes.length === 0) return noLog
  const isCut = tail.skipped || (response.status === 206 && start > 0)
  return { log: toLogTail(new TextDecoder().decode(tail.bytes), isCut, tailLines, 'actions-job') }
}

/** Reads a range from the storage; undefined when it has no such log. */
async function readStorage(github: GitHubRequests, location: string, range: string): Promise<Response | undefined> {
  const response = await github.fetch(location, { Range: `bytes=${range}` })
  if (response.status === 200 || response.status === 206) return response
  await response.body?.cancel()
  if (response.status === 404 || response.status === 416) return undefined
  throw new Error(`GitHub job log storage answered ${response.status}`)
}

/** Whether a job is still running. GitHub can answer a server error for the log of one that hasn't written any yet. */
async function isUnfinishedJob(github: GitHubRequests, job: Job, failure: unknown): Promise<boolean> {
  if (!isTransientProviderFailure(failure)) return false
  const read = github.rest('GET /repos/{owner}/{repo}/actions/jobs/{job_id}', job, { deferFailure: true })
  return read.then(
    ({ body }) => body.status !== 'completed',
    () => false,
  )
}

type Output = Partial<Record<'title' | 'summary' | 'text', string | null>>

async function readCheckRunOutputs(
  github: GitHubRequests,
  nodeIds: readonly string[],
  tailLines: number,
): Promise<SettledItem<CheckLogAnswer>[]> {
  if (nodeIds.length === 0) return []
  const lookups = nodeIds.map((id, i) => ({
    variables: { [`i${i}`]: ['ID!', id] } as const,
    steps: [`c${i}: node(id: $i${i}) as CheckRun`],
    fields: () => 'title summary text',
  }))
  const read = lookUpAll<Output[]>('getCheckRunOutputs', lookups, { what: 'check run outputs' })
  try {
    return mapSettled(await github.findEach(read), ({ title, summary, text }): CheckLogAnswer => {
      const output = [summary, text].filter((part) => part?.trim()).join('\n\n') || title?.trim()
      return output ? { log: toLogTail(output, false, tailLines, 'check-run-output') } : noLog
    }).map((item) => (item.status === 'fulfilled' && !item.value ? { ...item, value: noLog } : item))
  } catch (reason) {
    if (isCancellation(reason)) throw reason
    warn(`failed to read check run outputs; ex=${String(reason)}`)
    return nodeIds.map(() => ({ status: 'rejected', reason }))
  }
}
