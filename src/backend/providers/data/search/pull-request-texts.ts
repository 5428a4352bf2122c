/*
 * Fetches long texts of pull requests from GitHub and turns them into plain answers for the
 * caller. Both public methods hand their own manager call to one shared reader, which picks the
 * connection, runs the call behind the core's guard and gate, and reports the outcome. What comes
 * back is then reshaped into logs or activity pages. Trouble shows up only as `supported` and
 * `fetchFailed`, since the warnings go to the report and not to the caller.
 */
import { isGitHubProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequestActivityItem } from '#common/providers/pull-request-activity.ts'
import type { ActivityEntry, CheckLogs, ListAnswer, PullRequestActivity } from '#common/providers/read-answers.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { ActivityItem, CheckLogItem } from '#backend/providers/integrations/git-host/hook-types.ts'
import type { BatchReadAnswer } from '#backend/providers/integrations/reads/batches.ts'
import type { BackendCore } from '../backend/core.ts'
import { scopeOf, targetsServing } from '../backend/read-targets.ts'
import { isoOf } from '../records/model-fields.ts'
import { toProviderWarnings } from '../records/warnings.ts'

interface TextRequest<Target> {
  providerId: ProviderId
  host?: string
  targets: (Target & { key: string })[]
}

/**
 * Gives an array so that `flatMap` can drop an item: one without a usable publishing date yields
 * no entry.
 */
function toActivityEntry(item: PullRequestActivityItem): ActivityEntry[] {
  const { id, url, author, byViewer, isMinimized, body } = item
  const publishedAt = isoOf(item.publishedAt)
  if (!publishedAt) return []
  const entry = { id, url, author: author?.login ?? null, publishedAt, byViewer, isMinimized, body }
  if (item.kind === 'comment') return [{ ...entry, kind: item.kind }]
  if (item.kind === 'review') return [{ ...entry, kind: item.kind, state: item.state }]
  // The spread leaves `line` out altogether when the item has none, instead of setting it to
  // undefined.
  return [{ ...entry, kind: item.kind, path: item.path, ...(item.line !== undefined && { line: item.line }) }]
}

/** Reads the logs of failed checks, and the reviews and comments of pull requests. Neither read ever fails. */
export function createPullRequestTexts(core: BackendCore) {
  async function readTexts<Item>(
    label: string,
    { providerId, host, targets: wanted }: TextRequest<object>,
    read: (manager: IntegrationService, connection: ReturnType<typeof scopeOf>) => Promise<BatchReadAnswer<Item>>,
  ) {
    type Answer = ListAnswer & Pick<BatchReadAnswer<Item>, 'items' | 'supported'>
    const start = performance.now()
    // The base for each answer without a successful read; the cases below override just the fields
    // that differ.
    const failed: Answer = { supported: true, items: [], warnings: [], fetchFailed: true }
    // Another provider is turned away before any connection is looked up, and without a report.
    if (!isGitHubProvider(providerId)) return { ...failed, supported: false }
    const options = { reads: (id: ProviderId) => id === providerId, stale: failed, outlivesWrites: true }
    const reading = core.guarded(options, async ({ manager, targets }) => {
      // Without a host nobody can tell which of several connections is meant, so the request
      // counts as unsupported instead of being sent to an arbitrary one.
      if (!host && targets.length > 1) return { ...failed, supported: false }
      const [target] = targetsServing(targets, host)
      if (!target) core.log.debug('pull request text read has no connection for the host', { providerId, host })
      // An empty list of targets is a success without items as long as a connection exists; a
      // missing connection is a failed fetch.
      if (!target || wanted.length === 0) return { ...failed, fetchFailed: !target }
      const readOwn = async (): Promise<Answer> => {
        const answer = await read(manager, scopeOf(target))
        return {
          ...answer,
          warnings: toProviderWarnings(answer.warnings),
          ...(answer.fetchFailed && { failedProviderIds: [providerId] }),
        }
      }
      // A warning from the gate becomes an empty failed answer that names the provider, in the
      // same shape as a read that failed by itself.
      return core.gated(label, target, readOwn, (warning) => ({
        ...failed,
        warnings: [warning],
        failedProviderIds: [providerId],
      }))
    })
    // Turns a rejection into the failed answer, so that it is still reported below and callers
    // need no error handling.
    const answer = await reading.catch((err: unknown) => {
      core.log.warn(`${label} failed`, { providerId, err })
      return failed
    })
    core.report(label, start, answer, {
      providerId,
      targets: wanted.length,
      resolved: answer.items.length,
      supported: answer.supported,
    })
    return answer
  }

  return {
    getPullRequestCheckLogs: async (
      request: TextRequest<CheckLogItem> & { tailLines?: number },
    ): Promise<CheckLogs> => {
      const { targets, tailLines } = request
      const {
        supported,
        fetchFailed = false,
        items,
      } = await readTexts('pull request check logs', request, (manager, connection) =>
        manager.getPullRequestCheckLogs({ ...connection, targets, tailLines }),
      )
      // Items without a `log` pass through unchanged, so a caller must expect both shapes in
      // `logs`.
      const logs = items.map((item) =>
        'log' in item ? { key: item.key, text: item.log.text, truncated: item.log.truncated } : item,
      )
      return { supported, fetchFailed, logs }
    },

    getPullRequestActivity: async (
      request: TextRequest<ActivityItem> & { limit?: number },
    ): Promise<PullRequestActivity> => {
      const { targets, limit } = request
      const {
        supported,
        fetchFailed = false,
        items,
      } = await readTexts('pull request activity', request, (manager, connection) =>
        manager.getPullRequestActivity({ ...connection, targets, limit }),
      )
      return {
        supported,
        fetchFailed,
        pages: items.map((page) => ({ ...page, items: page.items.flatMap(toActivityEntry) })),
      }
    },
  }
}
