/*
 * Checks the logic behind the automations without opening a window: where runs are listed, their
 * figures, GitHub and Jira queries, what the editor sends, a check on demand, and the words for
 * why a run ended. Tests lay small changes over shared samples, which are `runOf` for a run,
 * `github` for a query model and `saved` for an automation. Times are counted back from one fixed
 * moment, so that the results don't hang on the day of the test.
 */
import { expect, test } from 'vitest'
import type { AiTrigger } from '#common/automations/automation.ts'
import { runEndReasons } from '#common/automations/run-end-reasons.ts'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { checkTriggerNow } from './data/check-trigger.ts'
import { problemsOf, stateOfTrigger } from './editor/editor-state.ts'
import { normalizeRemoteUrl } from './editor/remote-identity.ts'
import { buildTriggerInput, formOfTrigger, triggerInputFromSaved, type TriggerForm } from './editor/trigger-input.ts'
import { buildGitHubQuery, validateGitHubQueryModel, type GitHubQueryModel } from './query/github-query.ts'
import { applyGitHubScopeSelection, buildGitHubScopeOptions } from './query/github-scope.ts'
import { groupJiraProjects } from './query/jira-projects.ts'
import { buildJql, defaultJqlModel, parseJql } from './query/jql.ts'
import { listJiraSites } from './query/use-jira-sites.ts'
import { summarizeAutomationMetrics } from './runs/metrics.ts'
import { bucketAutomationRuns } from './runs/run-sections.ts'
import { runReason } from './runs/run-status.ts'

/**
 * Months count from zero, so this is 10 June 2026 at 15:00 local time. The hour matters: one hour
 * ago is still today, at 14:00, while 25 hours ago is 14:00 on 9 June.
 */
const now = new Date(2026, 5, 10, 15).getTime()
const hour = 3_600_000
const ago = (ms: number) => new Date(now - ms).toISOString()
/**
 * A finished run of automation 'a', created an hour ago on this machine. The changes are spread
 * last and so win over these defaults.
 */
const runOf = (runId: string, changes: Partial<AutomationRunEntry> = {}): AutomationRunEntry => ({
  runId,
  triggerId: 'a',
  status: 'done',
  sourceKind: 'issue',
  sourceRef: `acme/shop#${runId}`,
  createdAt: ago(hour),
  onThisMachine: true,
  ...changes,
})

test('each run stands where the person looks for it', () => {
  // Both 'new' and 'old' belong to the waiting task t1, but only the newer one needs the person;
  // the older, from 13:00, is filed under earlier today. 'failed' and 'cleared' differ only in
  // that the second one's id is among the cleared ones.
  const runs = [
    runOf('new', { taskId: 't1', status: 'running', createdAt: ago(hour) }),
    runOf('old', { taskId: 't1', createdAt: ago(2 * hour) }),
    runOf('failed', { status: 'failed', finishedAt: ago(hour) }),
    runOf('cleared', { status: 'failed', finishedAt: ago(hour) }),
    runOf('failed yesterday', { status: 'failed', finishedAt: ago(25 * hour), createdAt: ago(26 * hour) }),
    runOf('skipped', { status: 'queued', skippedHere: 'no-agent' }),
    runOf('cleared skip', { status: 'queued', skippedHere: 'no-agent' }),
    runOf('queued', { status: 'queued' }),
    runOf('failed elsewhere', { status: 'failed', onThisMachine: false }),
    runOf('done elsewhere', { onThisMachine: false, claimedAt: ago(hour) }),
  ]
  const clearedRunIds = ['cleared', 'cleared skip']
  const buckets = bucketAutomationRuns(runs, { now, waitingTaskIds: ['t1'], unreadTaskIds: ['t1'], clearedRunIds })
  // Sorted by id, so these checks fix which runs a section holds and not their order.
  const ids = (section: 'needsYou' | 'running' | 'earlierToday' | 'earlier') =>
    buckets[section].map(({ entry }) => entry.runId).toSorted()
  expect(buckets.needsYou.find(({ reason }) => reason === 'waiting')).toMatchObject({ entry: runs[0], unread: true })
  expect(ids('needsYou')).toEqual(['failed', 'new', 'skipped'])
  // Eight of the ten runs are placed in the four sections. 'cleared skip' and 'failed elsewhere'
  // appear in none of them.
  expect(ids('running')).toEqual(['queued'])
  expect(ids('earlierToday')).toEqual(['cleared', 'done elsewhere', 'old'])
  expect(ids('earlier')).toEqual(['failed yesterday'])
  // Two runs belong to the unread task t1, yet it counts once.
  expect(buckets).toMatchObject({ needsYouCount: 3, unreadCount: 1 })
})

test('runs of one task are one row of their automation, but never those that a limit stopped', () => {
  // 30 hours before now is 09:00 on 9 June, so none of these runs is from today.
  const old = { createdAt: ago(30 * hour) }
  const same = ['1', '2', '3'].map((id) => runOf(id, { taskId: 't', ...old }))
  const stopped = ['4', '5'].map((id) => runOf(id, { stoppedByLimit: true, status: 'dismissed', ...old }))
  const { byTrigger } = bucketAutomationRuns([...same, ...stopped], { now, triggerIds: new Set(['a']) })
  // The three runs of task 't' fold into one row with a count of 3. A row without a `runCount`
  // stands for a single run, which the default turns into 1.
  expect(byTrigger.get('a')?.map(({ runCount = 1 }) => runCount)).toEqual([3, 1, 1])
})

test('the figures count what ended within seven days', () => {
  // The very start of today in local time. A run that finished at this instant must count for
  // today and not for the day before.
  const midnight = new Date(2026, 5, 10).toISOString()
  // Run 1 waited one hour to start and run 2 ten hours. Run 2 was created more than eight days ago
  // but ended yesterday, so it counts in the week by its end. Run 3 ended over sixteen days ago
  // and run 4 hasn't ended, so neither is counted.
  const runs = [
    runOf('1', { createdAt: ago(20 * hour), startedAt: ago(19 * hour), finishedAt: midnight }),
    runOf('2', {
      status: 'failed',
      createdAt: ago(200 * hour),
      startedAt: ago(190 * hour),
      finishedAt: ago(24 * hour),
    }),
    runOf('3', { createdAt: ago(400 * hour), finishedAt: ago(390 * hour) }),
    runOf('4', { status: 'running' }),
  ]
  const metrics = summarizeAutomationMetrics(runs, now, 4)
  expect(metrics.days.map(({ done, failed }) => [done, failed]).slice(-2)).toEqual([
    [0, 1],
    [1, 0],
  ])
  expect(metrics.today).toMatchObject({ done: 1, failed: 0, successRate: 1 })
  // One done and one failed give 1 / 2 = 0.5. The median wait is the one hour of run 1, not the
  // 5.5 hours between the two waits.
  expect(metrics.week).toMatchObject({ done: 1, failed: 1, successRate: 0.5, medianWaitMs: hour })
  expect(metrics.partial).toBe(false)
  // Both calls pass as many runs as the last argument says. The four reach back 400 hours, beyond
  // the 168 of seven days; the single one reaches back only 20, and its figures are partial.
  expect(summarizeAutomationMetrics(runs.slice(0, 1), now, 1).partial).toBe(true)
})

/**
 * Valid as it stands, so each row below shows the effect of its own changes. 'anyone', 'any' and
 * the empty lists add no term to the query.
 */
const github: GitHubQueryModel = {
  kind: 'pr',
  states: ['open'],
  relationship: 'anyone',
  user: 'ada',
  orgs: ['acme'],
  repos: [],
  labels: ['good first issue'],
  excludeLabels: [],
  excludeBots: false,
  review: 'any',
  excludeDrafts: true,
}

// For issues, the merged state, the review and the draft terms fall away, so open with merged is
// an error only for pull requests. A user of mere blanks counts as no scope.
test.each<[Partial<GitHubQueryModel>, string | null]>([
  [{}, 'is:pr is:open user:ada org:acme label:"good first issue" -is:draft'],
  [
    { kind: 'issue', states: ['open', 'merged'], review: 'has_review' },
    'is:issue is:open user:ada org:acme label:"good first issue"',
  ],
  [{ states: [] }, 'stateRequired'],
  [{ states: ['open', 'merged'] }, 'openAndMerged'],
  [{ labels: ['a"b'] }, 'labelQuote'],
  [{ user: ' ', orgs: [] }, 'scopeRequired'],
  [{ repos: ['1', '2', '3', '4', '5', '6'].map((name) => `a/${name}`) }, 'tooManyRepos'],
  [{ labels: ['x'.repeat(256)] }, 'queryTooLong'],
])('a GitHub form with %o gives %s', (changes, wanted) => {
  const model = { ...github, ...changes }
  const error = validateGitHubQueryModel(model)
  // A problem is compared by the last part of its message key. Only a model without one is built
  // into a query.
  expect(error?.split('.').at(-1) ?? buildGitHubQuery(model)).toBe(wanted)
})

test('a GitHub search that was written as text is held to the same length', () => {
  // `saved` is declared further down, which works because this runs only after the whole module
  // has been evaluated.
  const problemOf = (query: string) =>
    problemsOf(stateOfTrigger({ ...saved, provider: 'github', query }, noLaunchOverrides)).source
  // The limit itself is still allowed: 256 characters pass and 257 don't.
  expect([256, 257].map((length) => problemOf('x'.repeat(length)))).toEqual([
    undefined,
    'aiTriggers.builder.error.queryTooLong',
  ])
})

test('an owner takes the place of its repositories, and covers those not chosen', () => {
  const model = { user: null, orgs: [], repos: ['Acme/shop', 'bea/cart'] }
  // The owner is matched without regard to case, so 'owner:acme' swallows 'Acme/shop' although
  // that was selected too. 'bea/cart' has another owner and stays.
  const next = applyGitHubScopeSelection(model, ['owner:acme', 'repo:Acme/shop', 'repo:bea/cart'], 'ada')
  expect(next).toEqual({ user: null, orgs: ['acme'], repos: ['bea/cart'] })
  const texts = { owners: 'o', repos: 'r', me: 'me', cap: 'cap', covered: (owner: string) => `covered by ${owner}` }
  const repos = [
    { owner: 'Acme', repo: 'shop' },
    { owner: 'bea', repo: 'cart' },
  ]
  const { groups, chosen } = buildGitHubScopeOptions({ login: 'ada', orgs: ['acme'], repos }, next, texts)
  // The second group holds the repositories. A covered one can't be chosen by itself, and its
  // reason names the owner as the repository spells it.
  expect(groups[1]?.options.map(({ disabledReason }) => disabledReason)).toEqual(['covered by Acme', undefined])
  expect(chosen).toEqual(['owner:acme', 'repo:bea/cart'])
})

test('what the Jira form writes, it reads again', () => {
  // The values are picked to trip a careless parser: quotes within a status must be escaped, and
  // the AND within a label must not split the query.
  const model = {
    projects: ['SHOP', 'CART'],
    me: ['assignee', 'watcher'] as const,
    statuses: ['In "deep" Progress', 'Open'],
    issueTypes: ['Bug'],
    labels: ['a AND b'],
    openSprint: true,
  }
  expect(parseJql(buildJql(model))).toEqual(model)
  expect(parseJql(buildJql(defaultJqlModel))).toEqual(defaultJqlModel)
})

test('a value that is a reserved word of JQL stays a value', () => {
  const jql = buildJql({ ...defaultJqlModel, projects: ['GO'], labels: ['default', 'index'] })
  expect(jql).toContain('project = "GO"')
  expect(jql).toContain('labels in ("default", "index")')
})

// Null means that the form can't hold the query, so nothing of it may be dropped silently. Among
// the rows are an empty list, a trailing comma, an unclosed quote and an unclosed bracket.
test.each([
  '',
  'project = SHOP',
  'status in ()',
  'status in (Open,)',
  '(assignee = currentUser()) AND status = Open',
  'statusCategory != Done AND status = Open',
  'summary ~ "a AND b" AND status = Open',
  'status = "Open',
  '(status = Open',
])('the JQL %s stays a text', (text) => expect(parseJql(text)).toBeNull())

test('a project that two sites have is chosen on the current one', () => {
  const options = ['north', 'south'].map((org) => ({ org, project: 'SHOP' }))
  // South is known by its projects alone.
  const sites = listJiraSites(
    [{ name: 'north', url: 'https://north.example' }],
    options.map(({ org }) => ({ org, url: `https://${org}.example/browse/SHOP` })),
  )
  const titles = { projects: 'Projects', missing: 'Others' }
  const { groups, chosen } = groupJiraProjects(options, ['SHOP', 'GONE'], titles, sites, 'south.example')
  expect(groups.map(({ heading, options: [first] }) => [heading, first?.label])).toEqual([
    ['north', 'SHOP · north'],
    ['south', 'SHOP · south'],
    [undefined, 'GONE'],
  ])
  expect(groups.map(({ host }) => host)).toEqual(['north.example', 'south.example', undefined])
  // The number is the site's place in the list, counted from zero: north is 0 and south 1. South
  // is picked because its host is the current one. 'GONE' is on neither site, yet stays chosen in
  // a group of its own without a host.
  expect(chosen).toEqual(['site1:SHOP', 'missing:GONE'])
})

const saved: AiTrigger = {
  id: 'a',
  name: 'Nightly',
  provider: 'schedule',
  query: '',
  actionId: '',
  prompt: 'Tidy up',
  scheduleRRule: 'FREQ=MONTHLY',
  scheduleTimezone: 'UTC',
  scheduleStartDate: '2026-01-01',
  enabled: true,
  rootFolder: '/old',
  machineId: 'm1',
  onThisMachine: true,
  createdAt: '',
  updatedAt: '',
}

// The third column is the automation as saved, or undefined for a new one. It decides how the
// machine is sent: a saved one that stays here keeps its 'm1', while a new one asks for `runHere`
// instead. The last column names the fields that must not be sent at all.
test.each<[string, Partial<TriggerForm>, AiTrigger | undefined, object, string[]]>([
  ['stays on this machine', { runOn: 'here' }, saved, { machineId: 'm1' }, ['runHere', 'runOnce']],
  ['comes to this machine', { runOn: 'here' }, undefined, { runHere: true }, ['machineId']],
  ['is bound no longer', { runOn: 'any' }, saved, { machineId: '' }, ['runHere']],
  ['uses an Action', { prompt: '  ', actionId: 'review' }, saved, { actionId: 'review' }, ['prompt', 'agentConfig']],
  ['watches Jira', { provider: 'jira', domain: 'x.example' }, saved, { domain: 'x.example' }, ['ignoreOwnActivity']],
])('what is sent for an automation that %s', (_name, changes, before, wanted, absent) => {
  // The form starts from `saved` in each row, even where the automation counts as new, so only
  // `before` tells the two apart.
  const input = buildTriggerInput({ ...formOfTrigger(saved), ...changes }, before)
  expect(input).toMatchObject(wanted)
  for (const field of absent) expect(input).not.toHaveProperty(field)
})

test('another folder changes nothing else, also not a rule that the form can’t hold', () => {
  // The input is made from the saved automation and not from the form, so the monthly rule passes
  // through unchanged.
  expect(triggerInputFromSaved(saved, '/new')).toMatchObject({
    rootFolder: '/new',
    scheduleRRule: 'FREQ=MONTHLY',
    prompt: 'Tidy up',
    machineId: 'm1',
  })
})

// Two spellings of one repository must give the same identity. The host is lowered but the path
// keeps its case; the user, port 22, a closing slash and '.git' in either case are dropped.
test.each([
  ['git@GitHub.com:Acme/shop.git/', 'github.com/Acme/shop'],
  ['ssh://git@GitHub.com:22/Acme/shop.GIT', 'github.com/Acme/shop'],
  ['/srv/shop.git/', '/srv/shop'],
])('the remote %s is %s', (url, identity) => expect(normalizeRemoteUrl([{ name: 'origin', url }])).toBe(identity))

// The last column holds the newest run before and after the check. In the 'nothing-new' row there
// is no run either time, which must not pass for a change. In the last row the second reading
// fails, so the outcome is unknown although the check itself worked.
test.each([
  ['skipped', { lastRun: '1', lastRunStatus: 'success' }, ['r1', 'r1']],
  ['failed', { lastRun: '2', lastRunStatus: 'failed' }, ['r1', 'r1']],
  ['new-activity', { lastRun: '2', lastRunStatus: 'success' }, ['r1', 'r2']],
  ['nothing-new', { lastRun: '2', lastRunStatus: 'success' }, [undefined, undefined]],
  [null, { lastRun: '2', lastRunStatus: 'success' }, ['r1', 'fails']],
])('a check tells: %s', async (outcome, after, newest) => {
  // Copied because each reading takes one entry away, and the table's own row should stay whole.
  const reads = [...newest]
  const aiTriggers = {
    listTriggers: async () => [{ ...saved, lastRun: '1' }],
    runTriggerNow: async () => ({ ...saved, ...after }),
    async listTriggerRuns() {
      const id = reads.shift()
      if (id === 'fails') throw new Error('offline')
      return { runs: id ? [{ ...runOf(id), id }] : [] }
    },
  }
  const client = { aiTriggers } as unknown as Parameters<typeof checkTriggerNow>[0]
  expect(await checkTriggerNow(client, 'a')).toMatchObject({ outcome })
})

// The code in front of 'gone' is cut off, since only the rest is meant for people. A run skipped
// here gets no reason, as its state already tells it.
test.each<[string, Partial<AutomationRunEntry>, string | undefined]>([
  ['a known reason is translated', { failureReason: runEndReasons.usageLimit }, 'The agent reached its usage limit'],
  ['an error keeps its own words', { failureReason: 'No branch x' }, 'No branch x'],
  ['why no agent was ready', { failureReason: 'no-agent: gone', failureCode: 'no-agent' }, 'gone'],
  ['a newer run', { failureReason: 'superseded', expiredCause: 'superseded' }, 'A newer run took its place'],
  ['its state says it', { failureReason: 'x', skippedHere: 'no-agent' }, undefined],
])('why a run ended: %s', (_name, changes, expected) => {
  expect(runReason(translateToEnglish, runOf('1', changes))).toBe(expected)
})
