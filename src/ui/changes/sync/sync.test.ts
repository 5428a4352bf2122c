/*
 * Checks the rules behind the sync area as plain functions, without drawing anything or running
 * git. The cases cover which actions an update offers, which step comes next, how the update's
 * state takes in status answers, when the area shrinks to one line, and how upstreams, pickers,
 * timelines and resolved conflicts are read. Most cases start from a shared clean status and a
 * level comparison and change only the facts in question. The two fixtures carry the same head
 * commit, and cases that give one of them another head rely on that.
 */
import { expect, test } from 'vitest'
import type { SyncProgressEvent, SyncRunAnswer, SyncStatus } from '#common/git/branch-sync.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import { buildResolutionTimeline } from './conflicts/resolution-timeline.ts'
import { buildBaseCandidateItems, buildBaseCandidateRows, buildUpstreamCandidateRows } from '#ui/work/git/ref-rows.ts'
import { hunkSources, placeHunks } from './resolutions/hunk-placement.ts'
import type { BranchPullRequest } from './status/branch-pull-request.ts'
import { publishedUpstreamOf, summarizeBranch } from '#ui/work/git/branch-summary.ts'
import { findNextStep } from './status/next-step.ts'
import { readRemoteState } from '#ui/work/git/remote-state.ts'
import { chooseSyncLayout } from './status/sync-layout.ts'
import { syncTips } from './status/sync-tips.ts'
import { needsGit, planUpdateActions, type ActionPlanFacts, type UpdateView } from './update/action-plan.ts'
import { leaseTargetOf } from './update/leases.ts'
import { initialUpdateState, isUpdatePushed, updateReducer, type UpdateEvent } from './update/update-state.ts'
import { updateFailureText } from './update/update-steps.ts'

/**
 * Repeats one character 40 times, the length of a full commit id. It must be given a single
 * character, or the id gets too long.
 */
const sha = (digit: string) => digit.repeat(40)

/**
 * A branch level with its upstream and without changes. Cases spread it and override single
 * fields, so a new field here reaches all of them.
 */
const clean: StatusAnswer = {
  staged: [],
  unstaged: [],
  untracked: [],
  untrackedFolders: [],
  conflicted: [],
  branch: 'topic',
  head: sha('a'),
  detached: false,
  upstream: 'origin/topic',
  ahead: 0,
  behind: 0,
  aheadOfBase: 0,
  readAt: 0,
  canTrash: true,
}
/**
 * Its head is the one of the clean status, which makes the comparison current for it. A case that
 * changes the head on one side only describes a comparison of an older commit.
 */
const level: BranchComparison = {
  target: 'origin/main',
  head: clean.head,
  conflicts: false,
  files: [],
  ahead: 0,
  behind: 0,
  diff: null,
}

// The third column lists the primary action, then the secondary ones, then those in the menu with
// a prefix, all in order. An empty string means that nothing is offered, as for a branch modified
// since its update. A prepared result shows how the facts combine: the wish to push makes
// applyPush the primary action, but without the means to push, or with published false, only apply
// is left.
test.each<[UpdateView, Partial<ActionPlanFacts>, string]>([
  ['idle', {}, 'push'],
  ['idle', { status: { state: 'modified' } }, ''],
  ['prepared', { canPush: false, pushAfterUpdate: true }, 'apply'],
  ['prepared', { pushAfterUpdate: true }, 'applyPush'],
  ['prepared', { pushAfterUpdate: true, published: false }, 'apply'],
  ['prepared', {}, 'apply menu:applyPush'],
  ['prepared', { undoPushRetry: true, canPush: false }, 'retryUndoPush'],
  ['applied', { undoPushAvailable: true }, 'push undoApply undoPush'],
  ['applied', { undoPushAvailable: true, published: false }, 'undoApply menu:push'],
  ['applied', { undoPushAvailable: true, pushAvailable: false }, 'undoApply menu:undoPush'],
  ['applied', { undoPushAvailable: true, status: { state: 'modified' } }, ''],
])('%s with %o offers %s', (view, facts, expected) => {
  // The facts of a row come last and win over these defaults. Published isn't among them, so a row
  // that doesn't name it tests the undefined value.
  const plan = planUpdateActions(view, {
    canPush: true,
    pushAfterUpdate: false,
    pushAvailable: true,
    status: undefined,
    ...facts,
  })
  // A missing plan and an empty one read the same here. For the row with undoPushAvailable alone,
  // push, undoApply and undoPush join to "push undoApply undoPush", so a changed order fails as
  // well.
  const { primary = '', secondary = [], menu = [] } = plan ?? {}
  expect([primary, ...secondary, ...menu.map((action) => `menu:${action}`)].join(' ')).toBe(expected)
})

/**
 * One commit ahead and nothing to bring in, so by itself it calls for no update. Cases add the
 * conflicts.
 */
const mergeTarget = { target: 'origin/main', ahead: 1, behind: 0, conflicts: false, conflictFiles: 0 }
/**
 * Without a connection on purpose: proposing is still the next step, as connecting is part of it.
 * The cast leaves out fields that these cases don't set.
 */
const unproposed = { kind: 'none', connectionId: undefined } as BranchPullRequest
const proposed = { kind: 'open', isBehind: false, isMergeable: true } as BranchPullRequest
/**
 * Only its presence in the list of conflicts counts, so the cast spares it the full shape.
 */
const file = { path: 'a', status: 'M' } as never

// The names read on from one row to the next and tell the order of precedence. Conflicts in files
// come before a stopped operation, and that before uncommitted changes. Expected conflicts with
// the target come before both publishing and merging. A pull request that its host refuses to
// merge leaves no step at all.
test.each<{ name: string; facts: Partial<Parameters<typeof findNextStep>[0]>; next: string | null }>([
  { name: 'a conflict comes before all else', facts: { status: { ...clean, conflicted: [file] } }, next: 'resolve' },
  { name: 'and then what git has stopped', facts: { status: { ...clean, operation: 'merge' } }, next: 'continue' },
  { name: 'changes are committed first', facts: { status: { ...clean, untracked: ['a'] } }, next: 'commit' },
  { name: 'commits are published', facts: { remote: { upstream: null, next: 'publish' } }, next: 'remote' },
  {
    name: 'a branch that nobody else has resolves its conflicts before',
    facts: {
      remote: { upstream: null, next: 'publish' },
      summary: { mergeTarget: { ...mergeTarget, conflicts: true } },
    },
    next: 'update',
  },
  { name: 'a published branch is proposed', facts: { pullRequest: unproposed }, next: 'propose' },
  { name: 'and merged', facts: { pullRequest: proposed }, next: 'merge' },
  {
    name: 'but not before its conflicts are resolved',
    facts: { pullRequest: proposed, summary: { mergeTarget: { ...mergeTarget, conflicts: true } } },
    next: 'update',
  },
  {
    name: 'nor while its host refuses',
    facts: { pullRequest: { ...proposed, isMergeable: false } as never },
    next: null,
  },
  {
    name: 'nothing is left of a merged one',
    facts: { pullRequest: unproposed, layout: { kind: 'one-line', oneLine: 'merged' } },
    next: null,
  },
  {
    name: 'a merged one takes its task along once that is done',
    facts: { isTaskDone: true, layout: { kind: 'one-line', oneLine: 'merged' } },
    next: 'archive',
  },
])('$name', ({ facts, next }) => {
  // Facts replace whole entries, not single fields within them. A case that changes the summary
  // therefore has to repeat the merge target, as those with conflicts do.
  const road = {
    status: clean,
    summary: { mergeTarget },
    layout: { kind: 'full' },
    pullRequest: null,
    isTaskDone: false,
  } as const
  // By default the remote has no step left, so that the later steps can be reached.
  expect(findNextStep({ ...road, remote: { upstream: 'origin/topic', next: null }, ...facts })).toBe(next)
})

test('git is the way on when conflicts are expected that no model decides', () => {
  // All three conditions of the test's name hold here: a conflict is expected, ai is on, and there
  // is no model. Each line below turns one of them round, and either change is enough to make git
  // unnecessary.
  const facts = { view: 'idle', hasModel: false, ai: true, willConflict: true, lastRun: null } as const
  expect(needsGit(facts)).toBe(true)
  expect(needsGit({ ...facts, willConflict: false })).toBe(false)
  expect(needsGit({ ...facts, hasModel: true })).toBe(false)
})

test('a lease is taken only of a remote branch whose tip is known in full', () => {
  // The upstream's branch has a slash in its name, so the remote branch has to come out as x/y and
  // not just as y. The local argument overrides fields of the topic branch.
  const branches = (tip: string, local = {}) => [
    { name: 'topic', remote: false, current: true, upstreamRemote: 'origin', upstreamBranch: 'x/y', ...local },
    { name: 'origin/x/y', remote: true, current: false, lastCommitHash: tip },
  ]
  // The filler commit id stands before the spread, so it reaches only the local branch, and the
  // tip under test is kept even when it is empty.
  const leaseOf = (...args: Parameters<typeof branches>) =>
    leaseTargetOf(
      branches(...args).map((branch) => ({ lastCommitHash: sha('1'), ...branch })),
      'topic',
      'origin/x/y',
    )
  expect(leaseOf(sha('b'))).toEqual({
    branch: 'topic',
    remote: 'origin',
    remoteBranch: 'x/y',
    expectedUpstreamSha: sha('b'),
  })
  // Refused are an empty tip, one shortened to 7 characters, one in capital letters, and a full
  // tip where the branch isn't the current one. The accepted case above differs from the last one
  // only in that.
  const refused = [leaseOf(''), leaseOf('bbbbbbb'), leaseOf(sha('B')), leaseOf(sha('b'), { current: false })]
  expect(refused).toEqual([undefined, undefined, undefined, undefined])
})

test('an older answer never takes the place of a result that was just prepared', () => {
  // Builds a server answer around one state. A result commit also sets hasResolved, and applied
  // follows from the state resolved. The target differs from the default base passed in below, so
  // a test can tell which of the two was taken.
  const status = (state: SyncStatus['state'], resultSha?: string): SyncStatus => ({
    locked: false,
    branch: 'topic',
    hasBackup: true,
    hasResolved: resultSha !== undefined,
    state,
    applied: state === 'resolved',
    targetStale: false,
    hasSupersededUndo: false,
    target: 'origin/next',
    ...(resultSha && { resultSha }),
  })
  const answer = { status: 'prepared', resultSha: sha('c') } as SyncRunAnswer
  // Plays the events in order on a fresh state, as the reducer would see them in use.
  const viewAfter = (...events: UpdateEvent[]) => events.reduce(updateReducer, initialUpdateState('rebase'))
  const adopt = (given: SyncStatus): UpdateEvent => ({ type: 'status', status: given, defaultBase: 'origin/main' })
  const [idle, ended] = [adopt(status('idle')), { type: 'run-ended', answer } as const]

  // The idle answer comes after the run has ended but knows nothing of its result, so the prepared
  // view and the run's answer both stay.
  expect(viewAfter(idle, ended, adopt(status('idle')))).toMatchObject({ view: 'prepared', lastRun: answer })
  // This answer names the same commit as the run. The status now tells of the result itself, so
  // the run's answer is let go while the view stays prepared.
  expect(viewAfter(idle, ended, adopt(status('backup', sha('c'))))).toMatchObject({ view: 'prepared', lastRun: null })
  // The base comes from the target in the status, not from the default base given with the event.
  expect(viewAfter(adopt(status('resolved', sha('d'))))).toMatchObject({ view: 'applied', base: 'origin/next' })
  // A base that was chosen before the answer arrives is kept, although the status names another
  // target.
  expect(viewAfter({ type: 'base', base: 'main' }, adopt(status('backup', sha('d')))).base).toBe('main')
  // Another branch is chosen after an update, and the same answer comes again.
  const another = [adopt(status('resolved', sha('d'))), { type: 'base', base: 'main' }] as const
  // The commit was seen before the choice, so its return doesn't bring the applied view back. A
  // commit not seen before does, as the next line shows.
  expect(viewAfter(...another, adopt(status('resolved', sha('d'))))).toMatchObject({ view: 'idle', base: 'main' })
  expect(viewAfter(...another, adopt(status('resolved', sha('e')))).view).toBe('applied')
  // With passesOthers an update made for another target isn't taken up. Its base stays null, and
  // the same answer coming a second time changes nothing.
  const forTarget = initialUpdateState('rebase', { passesOthers: true })
  const afterOther = updateReducer(forTarget, adopt(status('resolved', sha('d'))))
  expect(afterOther).toMatchObject({ view: 'idle', base: null })
  expect(updateReducer(afterOther, adopt(status('resolved', sha('d')))).view).toBe('idle')
  // An answer that arrives while an action is under way isn't taken up either, or the view would
  // change in the middle of applying.
  const busy = { type: 'busy', busy: { action: 'apply', phase: 'applying' } } as const
  expect(viewAfter(busy, adopt(status('resolved', sha('d')))).view).toBe('idle')
})

test('a branch that went on after its update was pushed is not said to be pushed', () => {
  // The push outcome is the same for both, so the state alone makes the difference: a modified
  // branch has commits or changes that the push didn't contain.
  expect((['resolved', 'modified'] as const).map((state) => isUpdatePushed({ state, pushOutcome: 'pushed' }))).toEqual([
    true,
    false,
  ])
})

test('nobody is sent to the tools of an agent', () => {
  // The message names a tool that a person can't call. The text shown must therefore come from the
  // error's code, and both expectations check only how it begins.
  const refusal = new CodedError('CHECKOUT_REFRESH_BLOCKED', 'Commit or stash them, then retry sync_apply.')
  const busy = new CodedError('INDEX_LOCKED', 'Remove its index.lock file.')
  expect([refusal, busy].map((cause) => updateFailureText(t, cause))).toEqual([
    expect.stringMatching(/^Uncommitted changes are in the way/),
    expect.stringMatching(/^Another Git process is busy/),
  ])
})

test('a branch with nothing to do takes one line', () => {
  // Returns the word full for the full layout and otherwise the kind of single line, so that both
  // fit into one list of results.
  const layout = (
    status: Partial<StatusAnswer>,
    detection: Partial<BranchComparison> = {},
    more: Partial<Parameters<typeof chooseSyncLayout>[0]> = {},
  ) => {
    const [given, compared] = [
      { ...clean, ...status },
      { ...level, ...detection },
    ]
    const facts = { status: given, detection: compared, detectFailed: false, operationStopped: false }
    // Made from the same status and comparison as the other facts, so that no case contradicts
    // itself by accident.
    const summary = summarizeBranch(given, compared, { detectFailed: false })
    // The extra facts come last and may also replace the detection, which the final case uses to
    // stand for a failed comparison.
    const found = chooseSyncLayout({ ...facts, summary, ownPullRequests: [], mainOnDefaultBranch: false, ...more })
    return found.kind === 'full' ? 'full' : found.oneLine
  }
  // Work that has landed counts as merged even with 2 commits ahead and 3 behind, since the
  // commits can differ from those on the target.
  const landed = { ahead: 2, behind: 3, landed: { confidence: 'high' } } as const
  // Names the head of the clean status, so the pull request covers all that the branch has. For a
  // branch whose head has moved on to another commit it proves nothing about the later work.
  const merged = [{ merged: true, headSha: sha('a') }]
  // Results are matched by position, so a new case needs its result at the same place below. The
  // fourth case is full because the comparison was made for another head. Uncommitted files or a
  // stopped operation keep even a landed branch from taking one line.
  expect([
    layout({}),
    layout({ untracked: ['new'] }),
    layout({ detached: true }),
    layout({ head: sha('b') }),
    layout({}, { behind: 1 }),
    layout({}, landed),
    layout({ untracked: ['new'] }, landed),
    layout({}, landed, { operationStopped: true }),
    layout({}, { ahead: 2 }, { ownPullRequests: merged }),
    // Bitbucket shortens the commit.
    layout({}, { ahead: 2 }, { ownPullRequests: [{ merged: true, headSha: sha('a').slice(0, 12) }] }),
    layout({ head: sha('b') }, { head: sha('b'), ahead: 3 }, { ownPullRequests: merged }),
    layout({ head: sha('b') }, {}, { ownPullRequests: merged, detection: undefined, detectFailed: true }),
  ]).toEqual([
    'nothing-yet',
    'full',
    'full',
    'full',
    'full',
    'merged',
    'full',
    'full',
    'merged',
    'merged',
    'full',
    'full',
  ])
})

test('a branch that tracks its base is not published, and never pushed there', () => {
  // The upstream is the base itself, as git sets it when a branch is started from a remote one.
  // The one commit ahead is the branch's own.
  const tracking = { ...clean, upstream: 'origin/main', ahead: 1, aheadOfBase: 1 }
  // Null for a topic branch, but not for main on the next line: a branch with the same name as its
  // base does belong there.
  expect(publishedUpstreamOf(tracking, 'origin/main')).toBeNull()
  expect(publishedUpstreamOf({ ...tracking, branch: 'main' }, 'origin/main')).toBe('origin/main')
  const facts = { target: 'origin/main', syncStatus: undefined, hasRemote: true }
  // The step has to be publish and not push, because a push would send the commits to origin/main.
  // Without commits of its own, as on the next line, the branch has nothing to publish.
  expect(readRemoteState({ status: tracking, ...facts })).toMatchObject({ upstream: null, next: 'publish' })
  expect(readRemoteState({ status: { ...tracking, ahead: 0, aheadOfBase: 0 }, ...facts }).next).toBeNull()
  // With 2 ahead and 1 behind the usual step is to pull. If the remote's commits are known from
  // the history before an update, they are the branch's own old ones, and force-push takes its
  // place.
  const diverged = { status: { ...clean, ahead: 2, behind: 1 }, ...facts }
  expect(readRemoteState(diverged).next).toBe('pull')
  expect(readRemoteState({ ...diverged, syncStatus: { upstreamInPreSyncHistory: true } }).next).toBe('force-push')
  // The 5 commits ahead are counted against an upstream that no longer exists, so the summary must
  // report 0 and no live upstream.
  const gone = { ...clean, upstreamMissing: true as const, ahead: 5 }
  expect(summarizeBranch(gone, undefined, { detectFailed: true })).toMatchObject({
    liveUpstream: null,
    upstreamAhead: 0,
  })
  const places = { publishTarget: { remote: 'origin', branch: 'topic' }, remotes: ['fork', 'origin'] }
  // The fetch tip names each remote. With toEqual a push or pull tip that is undefined would pass,
  // but one with a text would fail.
  expect(syncTips(t, { ...gone, ...places })).toEqual({ fetch: 'Asks fork and origin what is new' })
  const unpublished = { ...clean, upstream: null, ...places }
  expect(syncTips(t, unpublished).push).toBe('Creates origin/topic on the remote')
  // The flag for an existing remote branch changes the tip from creating it to sending commits to
  // it. The publish target is otherwise the same.
  const pushed = { ...unpublished, publishTarget: { ...places.publishTarget, exists: true } as const }
  expect(syncTips(t, pushed).push).toBe('Sends your commits to origin/topic')
})

test('pickers name what is chosen, also when it is gone', () => {
  // A local and a remote branch of the same name, so that the tests notice if one is taken for the
  // other.
  const candidates = [
    { ref: 'main', remote: false, isDefault: false },
    { ref: 'origin/main', remote: true, isDefault: true },
  ]
  // The effective base is the same in both states. They differ in whether the saved choice still
  // exists.
  const known = { kind: 'known', detected: null, effective: 'origin/main' } as const
  const chosen = { ...known, saved: 'origin/main', automatic: 'origin/main', missing: false }
  const gone = { ...known, saved: 'origin/old', automatic: null, missing: true }
  // Puts the key before the marks of each row. The last argument leaves local branches out, so
  // main never appears in these results.
  const marksOf = (state?: typeof chosen | typeof gone) =>
    buildBaseCandidateRows(t, candidates, state, false).map(({ key, marks }) => [key, ...marks])
  expect(marksOf()).toEqual([['origin/main', 'Default branch']])
  // Marks from the state take the place of the default mark, which shows only when no state is
  // given. A choice that is gone gets a row of its own at the top, so it doesn't just vanish from
  // the list.
  expect(marksOf(chosen)).toEqual([['origin/main', 'Your choice', 'Automatic']])
  expect(marksOf(gone)).toEqual([['__missing', 'Not found'], ['origin/main']])
  const keysOf = (allowLocal: boolean) =>
    buildBaseCandidateItems(t, candidates, undefined, allowLocal, () => {}).map(({ key }) => key)
  // The headings for remote and local branches appear only once both kinds are allowed. A single
  // group goes without.
  expect([keysOf(false), keysOf(true)]).toEqual([['origin/main'], ['__remote', 'origin/main', '__local', 'main']])

  const branches = ['origin/a', 'origin/topic', 'origin/gone'].map((name) => ({ name, remote: true }))
  // The current upstream comes first and can't be chosen, because the last argument says it is
  // missing. The branch with the same name as the local one follows, and only then the rest.
  expect(buildUpstreamCandidateRows(branches, ['origin'], 'topic', 'origin/gone', true)).toEqual([
    { ref: 'origin/gone', marks: ['not-found'], disabled: true },
    { ref: 'origin/topic', marks: ['same-name'], disabled: false },
    { ref: 'origin/a', marks: [], disabled: false },
  ])
})

test('the timeline says what became of each conflicting file', () => {
  // The file early starts before the first stop and completes only after that stop has opened a
  // new group. The last stop carries no commit and no files.
  const events: SyncProgressEvent[] = [
    { type: 'resolution-start', file: 'early' },
    { type: 'conflict-stop', commit: { sha: sha('a') } },
    { type: 'resolution-start', file: 'a' },
    { type: 'resolution-start', file: 'b' },
    { type: 'resolution-complete', file: 'a', method: 'model', confidence: 90 },
    { type: 'resolution-complete', file: 'b', method: 'skipped', confidence: 0 },
    { type: 'resolution-complete', file: 'early', method: 'model', confidence: 90 },
    { type: 'conflict-stop' },
    { type: 'operation-complete' },
  ]
  // A completion counts only within the group that is open when it arrives, so early stays
  // incomplete despite its late one. A skipped file drops its confidence, as 0 would say nothing.
  // The operation's completion marks the last group as settled.
  expect(buildResolutionTimeline(events)).toEqual([
    { files: [{ file: 'early', state: 'incomplete' }] },
    {
      commit: { sha: sha('a') },
      files: [
        { file: 'a', state: 'resolved', method: 'model', confidence: 90 },
        { file: 'b', state: 'skipped', method: 'skipped' },
      ],
    },
    { files: [], settled: true },
  ])
})

test('a decided conflict is found in the final file, or left without a place', () => {
  // The start line counts from 1 in the conflicted file, markers included, and the block length
  // says how many lines the conflict took up there. The result is the text that replaced it.
  const hunk = (startLine: number, result: string, blockLength = 5) => ({ startLine, blockLength, result })
  const final = 'one\nA\ntwo\nthree\nB\nfour'
  // In the conflicted file: one, 5 lines, two, 5 lines that leave nothing, three, 5 lines, four.
  const hunks = [hunk(2, 'A'), hunk(8, ''), hunk(14, 'B')]
  expect(placeHunks(final, hunks)).toEqual([
    { start: 2, length: 1 },
    { start: 4, length: 0 },
    { start: 5, length: 1 },
  ])
  expect(hunkSources(final, hunks).map((source) => [source?.first, source?.last])).toEqual([
    [1, 3],
    [3, 4],
    [4, 6],
  ])
  // Either line could be the result, so no place is given rather than a guess.
  expect(placeHunks('A\nA', [hunk(1, 'A')])).toEqual([undefined])
  // Here the conflict starts at 9 with 4 lines, which leaves 2 untouched lines before it and 1
  // after. That makes 3 between A and B, but the final file has only 2 there, so the middle
  // conflict can't be placed.
  expect(placeHunks(final, [hunk(2, 'A'), hunk(9, '', 4), hunk(14, 'B')])[1]).toBeUndefined()
})
