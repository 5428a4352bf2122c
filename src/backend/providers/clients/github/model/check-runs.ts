/*
 * Turns the check nodes of a GraphQL answer into check records. Each record's id carries a prefix,
 * `job:`, `run:` or `status:`, which `toGitHubCheckRun` writes and `parseCheckRunId` reads back,
 * so the two have to change together. Conclusions pass through one table, and a value that it
 * lacks comes out as undefined.
 */
import type { CheckRunConclusion, CheckRunRecord } from '#common/providers/models/pull-request.ts'
import type { CheckContexts, CheckNode } from './nodes.ts'

/** Identifies a check whose log can be read. */
export type CheckRunReference =
  | { kind: 'actions-job'; jobId: string }
  | { kind: 'check-run'; nodeId: string }
  | { kind: 'status' }

/** Reads a check's id; undefined for one that `toGitHubCheckRun` did not write. */
export function parseCheckRunId(id: string): CheckRunReference | undefined {
  // Without a match, the empty array leaves all three undefined. `job:42` gives the job id `42`,
  // while `job:abc` matches nothing, as that form takes digits only.
  const [, jobId, nodeId, status] = /^(?:job:(\d+)|run:(\S+)|status:(\S+))$/.exec(id) ?? []
  if (jobId) return { kind: 'actions-job', jobId }
  if (nodeId) return { kind: 'check-run', nodeId }
  return status ? { kind: 'status' } : undefined
}

const conclusions: Partial<Record<string, CheckRunConclusion>> = {
  ACTION_REQUIRED: 'action-required',
  TIMED_OUT: 'timed-out',
  CANCELLED: 'cancelled',
  FAILURE: 'failure',
  SUCCESS: 'success',
  NEUTRAL: 'neutral',
  SKIPPED: 'skipped',
  STARTUP_FAILURE: 'startup-failure',
  STALE: 'stale',
}

export const toCheckRunConclusion = (conclusion: string | null): CheckRunConclusion | undefined =>
  conclusions[conclusion ?? '']

/**
 * The test keeps null away from `new Date`, which would turn it into the start of 1970.
 */
export const dateOf = (time: string | null | undefined): Date | undefined => (time ? new Date(time) : undefined)

export function toGitHubCheckRun(node: CheckNode): CheckRunRecord | undefined {
  if (node.__typename === 'StatusContext') {
    // `ERROR` isn't in the table and counts as a failure. `PENDING` finds no conclusion there, so
    // the status below becomes `in-progress`.
    const conclusion = toCheckRunConclusion(node.state === 'ERROR' ? 'FAILURE' : node.state)
    return {
      id: `status:${node.id}`,
      name: node.context,
      status: conclusion ? 'completed' : node.state === 'EXPECTED' ? 'queued' : 'in-progress',
      conclusion,
      required: node.isRequired,
      url: node.targetUrl ?? undefined,
      startedAt: dateOf(node.createdAt),
      hasLog: false,
    }
  }
  if (node.__typename !== 'CheckRun') return undefined
  // A check run of GitHub Actions has the id of its job.
  const isJob = node.checkSuite?.app?.slug === 'github-actions' && node.databaseId !== null
  // A job with the `databaseId` 42 becomes `job:42`; any other check run keeps its node id behind
  // `run:`.
  return {
    id: isJob ? `job:${node.databaseId}` : `run:${node.id}`,
    name: node.name,
    status: node.status === 'COMPLETED' ? 'completed' : node.status === 'IN_PROGRESS' ? 'in-progress' : 'queued',
    conclusion: toCheckRunConclusion(node.conclusion),
    required: node.isRequired,
    workflowName: node.checkSuite?.workflowRun?.workflow.name,
    url: node.detailsUrl ?? node.url,
    startedAt: dateOf(node.startedAt),
    completedAt: dateOf(node.completedAt),
    hasLog: isJob || Boolean(node.title),
  }
}

export const toGitHubCheckRuns = ({ contexts }: CheckContexts): CheckRunRecord[] =>
  contexts.flatMap((node) => toGitHubCheckRun(node) ?? [])
