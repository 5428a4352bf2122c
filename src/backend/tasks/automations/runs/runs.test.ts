/*
 * Checks the matching of repositories, the reading of queries and records, and the loop over
 * events. The loop runs with stubbed steps, so its outcomes follow from the order of the events
 * and from which step rejects.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { toActionableEvent, toAiTrigger } from '../records.ts'
import { AutomationServiceError } from '../service/automation-service.ts'
import { queryNamesRepository, type ItemRepository } from './event-item.ts'
import { processActionableEvents } from './process-events.ts'
import { matchTriggerRepo } from './repo-match.ts'

const item: ItemRepository = {
  providerId: 'github',
  url: 'https://github.com/acme/app/issues/1',
  repoHost: 'github.com',
  repoOwner: 'acme',
  repoName: 'app',
}

// In the first case both repositories match by owner and name, ignoring case, and the one whose
// matching remote is called origin wins. Without such a remote the second case is ambiguous.
// Another owner leaves tier 2 without an id, and another host leaves no match. When the item has
// no owner, the first of several candidates is answered with tier 3.
test.each([
  { remotes: ['upstream github.com/acme/app', 'origin github.com/Acme/App'], match: { repoId: '1', tier: 1 } },
  { remotes: ['a github.com/acme/app', 'b github.com/acme/app'], match: { repoId: null, tier: 3, ambiguous: true } },
  { remotes: ['origin github.com/ada/app'], match: { repoId: null, tier: 2 } },
  { remotes: ['origin gitlab.com/acme/app'], match: { repoId: null, tier: 0 } },
  { remotes: ['a github.com/a/app', 'b github.com/b/app'], hasOwner: false, match: { repoId: '0', tier: 3 } },
])('repositories with $remotes match as $match', ({ remotes, hasOwner = true, match }) => {
  // Each text becomes a repository of its own with one remote, and its position is the id: '1' is
  // the second text.
  const repos = remotes.map((text, at) => {
    const [name = '', host, owner, repoName] = text.split(/[ /]/)
    return { repoId: String(at), remotes: [{ name, url: '', host, owner, repoName }] }
  })
  expect(matchTriggerRepo(hasOwner ? item : { ...item, repoOwner: undefined }, repos)).toEqual(match)
})

// Terms that are negated or inside quotes don't name the repository, and app-two must not pass for
// app.
test.each([
  ['is:issue repo:Acme/app', true],
  ['(org:acme OR org:other)', true],
  ['-org:acme mentions:@me', false],
  ['repo:acme/app-two "not org:acme here"', false],
])('the query %s allows a clone: %s', (query, mayClone) => expect(queryNamesRepository(query, item)).toBe(mayClone))

test('an unknown provider reads as github in an automation, and as unsupported in an event', () => {
  const record = { id: 'a', provider: 'pigeon', prompt: '' }
  expect(toAiTrigger(record, 'here')).toMatchObject({ provider: 'github', enabled: false })
  // The event keeps the unknown name in providerRaw, while the automation above falls back to
  // github but is disabled.
  expect(toActionableEvent(record)).toMatchObject({ provider: 'unsupported', providerRaw: 'pigeon' })
})

// The first two events end before a launch and leave the limit of one untouched. The third uses it
// up by failing, so 'waiting' isn't even checked and has no outcome.
test('a failed check and a refused claim cost only their own event, and a failed launch counts as a launch', async () => {
  const events = ['unchecked', 'refused', 'failing', 'waiting'].map((id) => toActionableEvent({ id }))
  const outcomes = await processActionableEvents(events, {
    logger: createRecordingLogger().logger,
    maxLaunches: 1,
    abortCause: () => undefined,
    check: async ({ id }) => (id === 'unchecked' ? Promise.reject(new Error('No')) : { plan: id }),
    // The 403 has to be recognized as a refusal; a plain error here would reject the whole call.
    claim: async ({ id }) => (id === 'refused' ? Promise.reject(new AutomationServiceError(403, 'No')) : 'claimed'),
    isPriorStillRunning: () => false,
    launchKeyOf: () => 'key',
    findFollowUpTarget: () => undefined,
    holdTask: () => undefined,
    launch: () => Promise.reject(new Error('No')),
    onOutcome: async () => {},
  })
  expect(outcomes.map(({ result }) => result)).toEqual(['skipped-error', 'claim-lost', 'launch-failed'])
})
