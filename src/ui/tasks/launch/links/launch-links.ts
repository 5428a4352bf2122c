import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import type { QueryClient } from '@tanstack/react-query'
import type { ProviderPullRequest, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { rememberPendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import type { PasteRecord } from '#ui/work/composer/paste-record.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'
import type { ComposerLaunchRequest } from '../composer-launch-request.ts'
import { stopIfCancelled } from '../launch-cancelled.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { itemRefOf } from '#ui/work/launch/launch-task.ts'
import { joinNames } from '../partial-launch.ts'
import { pendingLaunchStore } from '../pending-launches.ts'
import { settlePastedRecord, type PasteStage } from './paste-records.ts'
import { headChoiceOf } from '#ui/work/launch/pasted-repo.ts'
import { PastedLinkReadError, readPastedLinkWithTimeout } from './read-pasted-link.ts'

const linkReadTimeoutMs = 15_000

const labelOf = (translate: Translator, records: readonly PasteRecord[]): string =>
  joinNames(
    translate,
    records.map(({ paste: { link } }) => itemRefOf(link) ?? link.title ?? link.url),
  )

/** A task whose prompt is only an address is called by the title of what is there. */
function withTitles(
  queryClient: QueryClient,
  links: ComposerLaunchRequest['launch']['links'],
  records: readonly PasteRecord[],
): Pick<ComposerLaunchRequest['launch'], 'links'> {
  const titles = new Map(
    records.flatMap(({ paste }) => {
      const key = paste.kind === 'pr' && paste.lookup && queryKeys.providerPullRequest(paste.lookup)
      const row = key ? queryClient.getQueryData<ProviderPullRequestRow | null>(key) : undefined
      return row ? [[paste.link.url, row.pullRequest.title] as const] : []
    }),
  )
  return links ? { links: links.map((link) => ({ ...link, title: link.title ?? titles.get(link.url) ?? null })) } : {}
}

/** Reads the links whose places are still open, and puts these among the places of the launch. */
export async function readPastedLinksForLaunch<Request extends ComposerLaunchRequest>(
  deps: LaunchDeps,
  request: Request,
): Promise<{ request: Request; unreadLabel?: string }> {
  const { taskId, pasteRecords: records = [] } = request
  if (records.length === 0) return { request }
  const label = labelOf(deps.translate, records)
  rememberPendingLaunchInfo(taskId, { readLink: label })
  pendingLaunchStore.setPhase(taskId, { kind: 'reading-link', label })
  const signal = pendingLaunchStore.signalOf(taskId)
  const reads = await Promise.allSettled(
    records.map((record) => readPastedLinkWithTimeout(record, deps, signal, linkReadTimeoutMs)),
  )
  stopIfCancelled(taskId)

  const unread: PasteRecord[] = []
  let stage: PasteStage = {
    repos: request.repos.map((config, index) => ({ id: String(index), config })),
    clones: request.pendingClones,
    records,
  }
  for (const [index, read] of reads.entries()) {
    const record = records[index]!
    if (read.status === 'fulfilled') {
      // An earlier one may have taken over what it had staged.
      const now = stage.records.find(({ id }) => id === record.id) ?? record
      stage = settlePastedRecord(stage, now, read.value)
    }
    // Without the link, nobody knows where its work was to happen.
    else if (read.reason instanceof PastedLinkReadError && record.owns?.kind !== 'resolving') unread.push(record)
    else throw read.reason
  }
  const repos = stage.repos.map(({ config }) => config)
  const launch = { ...request.launch, ...withTitles(deps.queryClient, request.launch.links, records) }
  const settled = { ...request, launch, repos, pendingClones: stage.clones, pasteRecords: [] }
  if (unread.length === 0) return { request: settled }
  const unreadLabel = labelOf(deps.translate, unread)
  rememberPendingLaunchInfo(taskId, { unreadLink: unreadLabel })
  return { request: settled, unreadLabel }
}

/**
 * Sends a task that starts from a pull request to the pull request's branch, once its provider was asked. A start that a
 * link asks for happens by itself only on a branch of the repository itself: a fork's code is a stranger's.
 */
export function resolvePrHeadLaunch(seed: NewTaskSeed, pullRequest: ProviderPullRequest | null): NewTaskSeed {
  if (!seed.prHeadLookup || seed.draftRestored) return seed
  const choice = pullRequest ? headChoiceOf(pullRequest) : undefined
  const { autoStart, ...others } = seed
  return {
    ...others,
    ...(choice && {
      ...(seed.repos && {
        repos: seed.repos.map(({ repoId, repoPath }) => launchStrategyFromParams(repoId, repoPath, choice)),
      }),
      ...(seed.pendingClones && { pendingClones: seed.pendingClones.map((clone) => ({ ...clone, config: choice })) }),
    }),
    ...(autoStart && choice && !choice.headRepo && { autoStart }),
  }
}
