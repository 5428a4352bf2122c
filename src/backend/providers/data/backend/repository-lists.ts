import { wait } from '#common/async/wait.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { mergeReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import type { RepositoryListOutcome } from '#common/providers/read-answers.ts'
import type { RecentListOptions } from '#common/providers/recent-list-options.ts'
import type { ProviderRow } from '#common/providers/rows.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { DatedItem } from '../cadence/repository-cadence.ts'
import { asCarried, joinRows, type RowKind } from '../records/row-kinds.ts'
import { appendReadGapWarnings, distinctWarnings } from '../records/warnings.ts'
import { createMultiRepositorySearch, toListed, type ConnectionAnswer } from '../search/multi-repository-search.ts'
import type { RepositoryKind } from '../search/repository-kinds.ts'
import { findViewer, readEach, type BackendCore } from './core.ts'
import { coverageOfTarget } from './read-targets.ts'
import type { ConnectionGroup } from './repo-connections.ts'
import { emptyRowPage, staleRowPage, type RowPage } from './row-pages.ts'

const noRepositories: RepositoryListOutcome = { skippedRepos: [], cappedRepos: [], pendingRepos: [], listedRepos: [] }

/** How long the list waits for a slow host after another one has answered. */
const patienceMs = 5000
/** How long the complete list is kept for somebody who asks for it. */
const wholeListMs = 30_000

/**
 * Lists the open issues, or the open pull requests, of the repositories that the person has added. A host that doesn't
 * answer is left out at first. `onLate` is called when the complete list is there, and the next read answers it.
 */
export function createRepositoryList<Item extends DatedItem, Row extends ProviderRow>(
  core: BackendCore,
  kind: RepositoryKind<Item> & RowKind<Item, Row>,
  listGroups: () => Promise<ConnectionGroup[]>,
  onLate: () => void,
) {
  const search = createMultiRepositorySearch(kind, core)
  const feature = `repo ${kind.kind} list`

  async function toRows(manager: IntegrationService, group: ConnectionGroup, answer: ConnectionAnswer<Item>) {
    const { providerId } = group
    // The viewer is looked up only for issues, and only if there are fresh ones, which spares a
    // lookup for an empty answer.
    const viewer = kind.kind === 'issue' && answer.items.length > 0 ? await findViewer(manager, group) : undefined
    const [fresh, carried] = await Promise.all([
      kind.toRows(answer.items, providerId, { viewer }),
      kind.toRows(answer.carried, providerId, { viewer }),
    ])
    const hasDroppedItems = fresh.dropped + carried.dropped > 0
    const warnings = appendReadGapWarnings(answer.warnings, providerId, {
      readFailed: false,
      unexpectedGap: false,
      hasDroppedItems,
    })
    // Dropped items turn `ok` into `incomplete`, but a worse outcome stays as it is.
    const coverage = coverageOfTarget(group, hasDroppedItems && answer.outcome === 'ok' ? 'incomplete' : answer.outcome)
    return { ...answer, providerId, warnings, coverage, fresh: fresh.rows, kept: carried.rows.map(asCarried) }
  }
  type GroupAnswer = Awaited<ReturnType<typeof toRows>>
  /** Complete lists by their parameters. */
  const whole = new Map<string, { answers: GroupAnswer[]; readAt: number; isCurrent: () => boolean }>()

  function list(force: boolean, params: RecentListOptions): Promise<RowPage<Row> & RepositoryListOutcome> {
    const start = performance.now()
    return core.guarded(
      { reads: kind.reads, force, stale: { ...staleRowPage<Row>(), ...noRepositories } },
      async ({ manager, isCurrent }) => {
        const groups = (await listGroups()).filter(({ providerId }) => kind.reads(providerId))
        // Counts the connections answered by `unread`. Of 3 groups with 1 held, the report names 2
        // connections and 1 held.
        let held = 0
        const read = async (group: ConnectionGroup) => {
          const covered = (answer: ConnectionAnswer<Item>) => ({
            ...answer,
            ...coverageOfTarget(group, answer.outcome),
          })
          // Answers for a connection that isn't read now, with the items kept from earlier. If
          // there are none, the outcome is `failed`, so that the empty list isn't taken for a
          // complete one.
          const unread = (warning: ProviderWarning) => {
            held++
            const kept = search.kept(group, params)
            return covered({ ...kept, warnings: [warning], outcome: kept.carried.length > 0 ? 'incomplete' : 'failed' })
          }
          const answer = await core.gated(
            feature,
            group,
            async () => covered(await search.read({ manager, group, params, force })),
            unread,
          )
          return toRows(manager, group, answer)
        }
        // The groups are part of the key, so a list made for other repositories or another
        // connection is not found.
        const key = JSON.stringify([params, groups])
        const late = whole.get(key)
        // A stored list is handed out at most once. It is removed even if it turns out to be too
        // old, overtaken or unwanted because of `force`.
        whole.delete(key)
        const known = late?.isCurrent() && !force && Date.now() - late.readAt < wholeListMs ? late.answers : undefined
        const answers =
          known ??
          (await readPatiently(groups, read, {
            // A slow group shows its kept items and counts all its repositories as pending: 12
            // repositories give `pending: 12`. Its outcome is `ok` because being late is not a
            // failure.
            standIn: (group) =>
              toRows(manager, group, { ...search.kept(group, params), outcome: 'ok', pending: group.repos.length }),
            onLate(all) {
              // The list is stored before `onLate` runs, since that may cause the very read that
              // looks for it. After a failed read nothing is stored, yet `onLate` still runs, and
              // the next read asks the hosts again.
              if (all) whole.set(key, { answers: all, readAt: Date.now(), isCurrent })
              if (isCurrent()) onLate()
            },
          }))

        const rows = joinRows(kind.keyOf, ...answers.map(({ fresh }) => fresh), ...answers.map(({ kept }) => kept))
        // Several connections of one provider are added up: 3 and 4 pending repositories give one
        // entry with a count of 7.
        const waiting = Map.groupBy(
          answers.filter(({ pending }) => pending > 0),
          ({ providerId }) => providerId,
        )
        // All rows form a single page. `listedRepos` names the repositories of all groups,
        // including those that are held or pending.
        const answer = {
          ...emptyRowPage<Row>(),
          rows,
          page: { currentPage: 1, itemsPerPage: rows.length },
          warnings: distinctWarnings(...answers.map(({ warnings }) => warnings)),
          ...mergeReadCoverage(answers.map(({ coverage }) => coverage)),
          skippedRepos: answers.flatMap(({ skippedRepos }) => skippedRepos),
          cappedRepos: answers.flatMap(({ cappedRepos }) => cappedRepos),
          pendingRepos: [...waiting].map(([providerId, own]) => ({
            providerId,
            count: own.reduce((sum, { pending }) => sum + pending, 0),
          })),
          listedRepos: groups.flatMap((group) => group.repos.map((repository) => toListed(group, repository))),
        }
        core.report(feature, start, answer, { connections: groups.length - held, held, count: rows.length })
        return answer
      },
    )
  }

  // `reset` concerns the search only. A stored complete list is instead checked by the `isCurrent`
  // of the read that made it.
  return { list, reset: search.reset }
}

/**
 * Reads groups and leaves out those that don't answer in time. `onLate` gets all answers once they are there, or
 * undefined when the read has failed.
 */
async function readPatiently<Group, Answer>(
  groups: readonly Group[],
  read: (group: Group) => Promise<Answer>,
  late: { standIn: (group: Group) => Promise<Answer>; onLate: (answers: Answer[] | undefined) => void },
): Promise<Answer[]> {
  // Keyed by the group object itself, so that the answers can be put back in the order of
  // `groups`.
  const done = new Map<Group, Answer>()
  const answered = Promise.withResolvers<void>()
  const reading = readEach(groups, async (group) => {
    const answer = await read(group)
    done.set(group, answer)
    // Only the first call has an effect; later ones leave the settled promise alone.
    answered.resolve()
    return answer
  })
  // Both conditions must hold. If the first answer comes after 2 s, waiting ends at 5 s; if it
  // comes after 8 s, it ends then. While no group has answered, there is nothing to show and the
  // wait goes on.
  const isOver = Promise.all([wait(patienceMs), answered.promise]).then(() => undefined)
  // `undefined` means that patience ran out first. If the reading fails before that, the error
  // reaches the caller.
  const all = await Promise.race([reading, isOver])
  if (all) return all
  // The reading goes on in the background. Its failure is handled here because the caller already
  // has an answer by then.
  reading.then(late.onLate, () => late.onLate(undefined))
  return Promise.all(groups.map(async (group) => done.get(group) ?? late.standIn(group)))
}
