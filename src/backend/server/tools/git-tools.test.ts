/*
 * Checks that sync and compose tools ask before changing a branch, and that an approval no longer
 * holds once the branch or the prepared result differs from what was shown. The repository,
 * database and head reader are real, while the services that would change branches are replaced by
 * one shared mock. `ask` calls a tool, picks up the approval request it filed, and returns the
 * matching executor's `recheck` and `execute`. The test then moves the branch or alters the
 * prepared sync between asking and rechecking, and ends with input that must be refused before any
 * question.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openGitPage } from '../handlers/git/testing/git-page.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { createComposeTools } from '#backend/tools/git/compose-tools.ts'
import type { PreparedSync } from '#backend/tools/git/git-services.ts'
import { createHeadReader } from '#backend/tools/git/read-head.ts'
import { createSyncTools } from '#backend/tools/git/sync-tools.ts'
import { createPlacesPort } from '#backend/tools/ports/places/places-port.ts'
import { temporaryFolder } from '#test/kit/folders.ts'

vi.setConfig({ testTimeout: 180_000 })

test('a branch is changed only while it is what the person was asked about', async () => {
  const { root, repository, path } = await openGitPage()
  const now = new Date().toISOString()
  root.db.saveSessionMetadata({
    id: 's',
    adapterId: 'a',
    label: 'Fix',
    createdAt: now,
    lastActiveAt: now,
    worktreePath: path,
  })
  // One mutable object stands for the state of the sync. `status` returns this same object, so
  // assigning to it later changes what a recheck sees.
  const prepared = { hasResolved: true, resultSha: 'a', conflictedFiles: 0, droppedCommits: 2 } as PreparedSync
  // Shared by the operations that would change something, so its call list shows whatever was
  // really carried out.
  const act = vi.fn<(...args: unknown[]) => Promise<object>>(async () => ({}))
  // Only records the request. Nothing is approved on its own, which leaves the test to decide when
  // to recheck or execute.
  const request = vi.fn<ApprovalQueue['request']>(() => ({ status: 'awaiting-approval', approvalId: 'a' }) as never)
  const ports = {
    db: root.db,
    approvals: { request },
    places: createPlacesPort(root),
    gitServices: {
      readHead: createHeadReader(root.lib),
      createSyncService: () => ({
        status: async () => prepared,
        detect: async () => ({ target: 'refs/remotes/origin/main' }),
        run: act,
        apply: act,
        rollback: act,
        abort: act,
      }),
      createComposeService: () => ({
        requireModel: async () => {},
        plan: act,
        compose: act,
        apply: act,
        split: act,
        undo: act,
      }),
    },
  }
  const families = [createSyncTools(ports), createComposeTools(ports)]

  async function ask(name: string, args: object = {}, worktreePath = path) {
    const call = { callerSessionId: 's', worktreePath, callerScope: undefined, signal: new AbortController().signal }
    await families
      .flatMap(({ tools }) => tools)
      .find((tool) => tool.name === name)!
      .handler({ ...args }, call)
    const [{ kind, args: asked, facts }] = request.mock.lastCall!
    // Sends the arguments through JSON, as a stored approval would be. Anything that JSON drops
    // would be missing for the executor here too.
    const stored: unknown = JSON.parse(JSON.stringify(asked))
    const executor = families.flatMap(({ executors }) => executors).find((each) => each.kind === kind)!
    // `recheck` gives null while the request still holds, and otherwise a sentence saying what
    // changed.
    return { facts, recheck: () => executor.recheck(stored, {}, 's'), execute: () => executor.execute(stored, 's') }
  }

  const applyPayload = JSON.stringify({
    source: { type: 'branch', name: 'main' },
    target: { type: 'branch', name: 'tidy' },
  })
  // All eight questions are asked before the branch moves, so one commit can be checked against
  // every one of them.
  const asked = []
  for (const [name, args] of Object.entries({
    sync_run: { type: 'merge' },
    sync_apply: {},
    sync_rollback: { branch: 'main' },
    sync_abort: {},
    compose_run: {},
    compose_apply: { applyPayload },
    compose_split: { branchName: 'part' },
    compose_undo: { undoId: 'u' },
  })) {
    asked.push(await ask(name, args))
  }
  expect(await Promise.all(asked.map(({ recheck }) => recheck()))).toEqual(Array(8).fill(null))
  // Without its target, the person would not be told either whether the branch is moved at once.
  expect(asked[0]!.facts).toMatchObject({ syncType: 'merge', onto: 'origin/main' })
  expect(asked[5]!.facts).toMatchObject({ branch: 'main', newBranch: 'tidy' })
  // An empty commit changes no file but does move the head, which is enough to outdate all eight
  // questions.
  await repository.git('commit', '--quiet', '--allow-empty', '-m', 'Meanwhile')
  for (const { recheck } of asked) expect(await recheck()).toContain('The branch moved since the user was asked')

  // The changes add up over the rounds. Afterwards the sync has `resultSha` "b", `pushAfterUpdate`
  // true and 3 dropped commits, which the facts and the call below rely on.
  for (const change of [{ resultSha: 'b' }, { pushAfterUpdate: true }, { droppedCommits: 3 }]) {
    const { recheck } = await ask('sync_apply')
    Object.assign(prepared, change)
    expect(await recheck()).toContain('The prepared sync changed')
  }
  const applying = await ask('sync_apply')
  expect(applying.facts).toMatchObject({
    risk: { reason: 'dropped-commits', droppedCommits: 3 },
    pushAfterUpdate: true,
  })
  // `execute` is awaited before the calls are read. A single call in the list also proves that
  // none of the earlier asking and rechecking ran an operation.
  expect([await applying.execute(), act.mock.calls]).toEqual([
    '{"kind":"sync-apply","status":"applied"}',
    [[undefined, 'b', true]],
  ])

  // A sync that was already applied is refused at the tool itself, so the user is not asked about
  // it.
  Object.assign(prepared, { applied: true, branch: 'main' })
  await expect(ask('sync_apply')).rejects.toThrow("The update of 'main' was applied already")

  // A leading dash could be read by git as an option, while `a:b` and `a..b` are not valid branch
  // names. The last entry hides its bad name inside the JSON payload, so that has to be checked as
  // well.
  for (const [name, args] of [
    ['sync_run', { onto: '--exec=sh' }],
    ['sync_abort', { branch: 'a:b' }],
    ['compose_run', { target: '-f' }],
    ['compose_split', { branchName: 'ok', baseBranch: 'a..b' }],
    ['compose_apply', { applyPayload: applyPayload.replace('tidy', '--all') }],
  ] as const) {
    await expect(ask(name, args)).rejects.toThrow('is not a name that git accepts')
  }
  // A well-formed name still has to exist as a branch.
  await expect(ask('sync_rollback', { branch: 'none' })).rejects.toThrow('has no branch none')
  await expect(ask('sync_run', {}, `${path}/none`)).rejects.toThrow('is no longer on disk')
  // The folder exists and is registered as a repository but holds no git data, unlike the previous
  // case, where the folder itself is missing.
  const plain = temporaryFolder()
  // Registered as a hook so that the folder is removed even when an expectation fails.
  onTestFinished(() => plain[Symbol.dispose]())
  root.db.addRepo({ path: plain.path, name: 'plain', trusted: true })
  await expect(ask('sync_run', {}, plain.path)).rejects.toThrow('is no longer a git repository')
})
