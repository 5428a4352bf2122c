/*
 * Runs the inbox query and the event bridge against a fake back end whose answers and pushes wait
 * in a queue. `openPage` builds that world, `publish` stamps a page from its present state, and
 * `letGo` releases what waits, in an order the test picks. The tests then compare the rows in the
 * query cache with what the world holds. Since a page is composed when it is queued, one that is
 * released late carries old rows, which is how the tests bring about overtaking.
 */
import { InfiniteQueryObserver } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { TodoReadHealth } from '#common/providers/read-health.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import providersSlot from '../../providers.events.ts'
import { issueListQuery } from './issue-lists.ts'

const visibility = { isVisible: () => true, onVisible: () => () => {} }
const both: ProviderId[] = ['github', 'gitlab']

/** A back end whose answers and events are held back until the test lets them go, in any order. */
function openPage() {
  // Tests change this directly. A change shows only in pages published afterwards.
  const world = {
    issues: { github: ['g1'], gitlab: ['l1'] } as Partial<Record<ProviderId, string[]>>,
    down: [] as ProviderId[],
  }
  const run = { instanceId: 'first', generation: 1, seq: 0 }
  const held: (() => void)[] = []
  const { events, emit } = createEventHub()

  // Each call takes the next sequence number, so the order of publishing, not of delivery, says
  // what is newest. A provider that is down gives no rows but stays in `providerIds`, so its
  // failure is news about it too.
  function publish(providerIds: ProviderId[], coverage: 'page' | 'provider'): IssuePage {
    const failed = providerIds.filter((id) => world.down.includes(id))
    return {
      issues: providerIds
        .filter((id) => !failed.includes(id))
        .flatMap((providerId) =>
          (world.issues[providerId] ?? []).map((id) => ({
            providerId,
            issue: {
              id,
              identifier: id,
              url: `https://${providerId}.test/${id}`,
              title: id,
              description: '',
              issueType: '',
              assignees: [],
              capturedAt: 0,
            },
          })),
        ),
      warnings: [],
      ...(failed.length > 0 && { fetchFailed: true, failedProviderIds: failed }),
      page: { currentPage: 1, itemsPerPage: 30 },
      hasMore: false,
      publication: {
        instanceId: run.instanceId,
        generation: run.generation,
        seq: ++run.seq,
        coverage,
        providerIds,
        request: { page: 1 },
      },
    }
  }
  const push = (page: IssuePage) => held.push(() => emit('assigned-issues-page-changed', page))
  const health = () => ({ instanceId: run.instanceId, generation: run.generation }) as TodoReadHealth
  const client = fakeClient({
    events,
    provider: {
      // One read queues two entries, the push and the answer, both with the same page and number.
      // Either may be released first.
      listAllIssues: () => {
        const page = publish(both, 'page')
        push(page)
        return new Promise((resolve) => held.push(() => resolve(page)))
      },
      getTodoReadHealth: async () => health(),
    },
  })
  const queryClient = createPageQueryClient()
  startEventBridge({ client, queryClient, slots: [providersSlot], visibility })
  const list = new InfiniteQueryObserver(queryClient, issueListQuery(client, queryClient) as never)
  // An observer starts to fetch when it gets its first subscriber.
  list.subscribe(() => {})
  // Sorted, so that tests needn't care about the order of rows. Rows kept from an earlier read are
  // marked.
  const shown = () =>
    queryClient
      .getQueryData<{ pages: IssuePage[] }>(queryKeys.allIssues())
      ?.pages.flatMap(({ issues }) => issues)
      .map(({ issue, carried }) => (carried ? `${issue.id} (kept)` : issue.id))
      .toSorted()
  return {
    world,
    held,
    list,
    shown,
    push,
    publish,
    emit,
    health,
    /** Everything that a connection change, or a new process, makes void. */
    restart(instanceId: string) {
      // Numbering starts over with the new instance, so its first page has a lower number than the
      // old run's last. The news of the restart waits in the queue like the rest, and pages of the
      // new run may be released before it.
      Object.assign(run, { instanceId, seq: 0 })
      held.push(() => emit('todo-read-health-changed', health()))
    },
    signInAnother() {
      // The same instance goes on and so does its numbering; only the generation rises.
      run.generation++
      held.push(() => emit('todo-read-health-changed', health()))
    },
    async letGo(order: (left: number) => number = () => 0) {
      // Checked anew each time, since a release can cause another read that queues more.
      while (held.length > 0) {
        held.splice(order(held.length), 1)[0]!()
        // Lets promises and query updates settle before the next release, so that each one meets
        // the state the last one left.
        await new Promise((resolve) => setTimeout(resolve))
      }
    },
  }
}

/** Gives the same numbers for the same seed. */
function shuffledBy(seed: number) {
  // The seed mustn't be 0, from which the state would never move; the test counts from 1. Seed 1
  // first gives 48271, so `pick(2)` is 1 and the first step changes gitlab.
  let state = seed
  return (count: number) => {
    state = (state * 48271) % 2147483647
    return state % count
  }
}

// Each seed is one fixed sequence of changes, restarts, pushes and reads, so a failing one can be
// repeated by its number.
test.each(Array.from({ length: 30 }, (_, seed) => seed + 1))(
  'reads and pushes in any order end as a fresh read would (%i)',
  async (seed) => {
    const page = openPage()
    const pick = shuffledBy(seed)
    await page.letGo()
    for (let step = 0; step < 12; step++) {
      const providerId = both[pick(2)]!
      page.world.issues[providerId] = Array.from({ length: pick(4) }, (_, at) => `${providerId}-${step}-${at}`)
      const action = pick(5)
      // One action in five restarts, two push a single provider and two read again, of which 3
      // cancels a read under way and 4 joins it. The step in the name makes each instance new, as
      // a retired one would be refused.
      if (action === 0) page.restart(`run-${step}`)
      else if (action < 3) page.push(page.publish([providerId], 'provider'))
      else void page.list.refetch({ cancelRefetch: action === 3 })
      if (pick(3) === 0) await page.letGo(pick)
    }
    // This read sees the final world, including changes that no push told of. Whatever is still
    // queued is older and must not win, in whatever order it is released.
    void page.list.refetch()
    await page.letGo(pick)
    expect(page.shown()).toEqual(Object.values(page.world.issues).flat().toSorted())
    expect(page.list.getCurrentResult()).toMatchObject({ isFetching: false, error: null })
  },
)

test('the rows of a host that is down stay, marked, beside the new ones of the other', async () => {
  const page = openPage()
  await page.letGo()
  expect(page.shown()).toEqual(['g1', 'l1'])
  page.world.down = ['gitlab']
  // The push brings no rows for gitlab, only its failure, so l1 has to come from the page before.
  page.push(page.publish(['gitlab'], 'provider'))
  page.world.issues.github = ['g2']
  page.push(page.publish(['github'], 'provider'))
  await page.letGo()
  expect(page.shown()).toEqual(['g2', 'l1 (kept)'])
})

test('the first read shows what has come while another host holds it up', async () => {
  const page = openPage()
  // The identity must be known first, or the push below would be held back instead of shown.
  page.emit('todo-read-health-changed', page.health())
  // Both entries of the first read are queued, so the read is under way and unanswered.
  await expect.poll(() => page.held.length).toBe(2)
  const early = page.publish(['github'], 'provider')
  // Number 0 makes the push older than the waiting answer, which has 1. It still shows at once, as
  // nothing is known yet, and the answer then completes it.
  page.emit('assigned-issues-page-changed', { ...early, publication: { ...early.publication!, seq: 0 } })
  expect(page.shown()).toEqual(['g1'])
  await page.letGo()
  expect(page.shown()).toEqual(['g1', 'l1'])
  expect(page.list.getCurrentResult()).toMatchObject({ isFetching: false, error: null })
})

test('an overtaken page changes nothing, and neither does one of a run that is over', async () => {
  const page = openPage()
  await page.letGo()
  // Published before the next page but delivered after it.
  const old = page.publish(both, 'page')
  page.world.issues.github = ['g2']
  page.push(page.publish(both, 'page'))
  await page.letGo()
  page.emit('assigned-issues-page-changed', old)
  expect(page.shown()).toEqual(['g2', 'l1'])
  page.restart('second')
  await page.letGo()
  // The number is higher than any that the second run has given. It must not help, because the
  // instance is retired.
  page.emit('assigned-issues-page-changed', { ...old, publication: { ...old.publication!, seq: 99 } })
  expect(page.shown()).toEqual(['g2', 'l1'])
})

test('what was read for somebody else never shows', async () => {
  const page = openPage()
  await page.letGo()
  // This read is still for the first person, and its answer waits until after the change.
  void page.list.refetch()
  const seen = new Set<string>()
  // Collects every id shown on the way, since a check of the final list alone would miss rows that
  // appeared briefly.
  page.list.subscribe(() => page.shown()?.forEach((id) => seen.add(id)))
  page.emit('auth-changed', { authenticated: true, credentialRejected: false, serviceConfigured: true })
  page.signInAnother()
  page.world.issues = { github: ['theirs'] }
  void page.list.refetch()
  await page.letGo()
  expect([page.shown(), [...seen]]).toEqual([['theirs'], ['theirs']])
})
