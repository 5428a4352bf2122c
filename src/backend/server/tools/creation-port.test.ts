/*
 * Follows one agent session through the task creation port: it plans a sub-task, starts and
 * prompts a session on it, visits a stranger's task with approval, and archives both its sub-task
 * and its own task. The steps form one story on a real repository, so later ones depend on the
 * branches, places and sessions made earlier. Git is checked along the way to show when a branch
 * really comes into being: planning makes none, and neither does a start that still needs
 * approval.
 */
import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import { openTaskPage, scriptedAdapterId as adapterId } from '../handlers/tasks/testing/task-page.ts'
import { buildTaskCreationPort } from './creation-port.ts'

/**
 * Drops the type prefix, so `task:abc` gives `abc`. Without a colon `indexOf` gives -1 and the
 * whole string is returned.
 */
const rawOf = (typed: string) => typed.slice(typed.indexOf(':') + 1)

test('an agent plans a sub-task, starts a session on it, and archives it with its worktree', async () => {
  const { root, app, at, agent, prepare, prompts, repository } = await openTaskPage()
  const parent = await prepare('Parent', { adapterId, prompt: 'Lead the work' })
  // Accounts for the parent's own prompt as the first one, so the later prompts are found at
  // indexes 1 and 2.
  await prompts(1)
  const caller = parent.sessionId!
  const port = buildTaskCreationPort(root, (_caller, { id, label: name }) => ({ id, name }))
  const place = { locationId: at.repoId }

  // Each entry pairs a faulty part of a request with words from its refusal. The first has both a
  // malformed branch name and a missing base branch, and the name is what gets reported.
  const refusals: [request: object, sentence: string][] = [
    [{ places: [{ ...place, branchName: 'a..b', baseBranch: 'none' }] }, 'a..b is not a valid branch name'],
    [{ places: [{ ...place, baseBranch: 'none' }] }, 'has no branch none to start from'],
    [
      { places: [{ ...place, workingCopy: 'current-branch', branchName: 'a', baseBranch: 'b' }] },
      'branchName and baseBranch are only',
    ],
    [{ notes: [{ content: 'x'.repeat(300_000) }] }, 'A note holds at most'],
  ]
  for (const [request, sentence] of refusals) {
    await expect(port.taskCreate(caller, { prompt: 'Work', ...request })).rejects.toThrow(sentence)
  }
  // Only the parent is listed, so a refused request leaves no half-made task behind.
  expect(await app.listTasks()).toHaveLength(1)

  // No branch name is given, so one is derived from the prompt: "Write the tests" becomes
  // `write-the-tests`. A missing file does not stop the creation; it is returned under `errors`.
  const request = {
    prompt: 'Write the tests',
    places: [place],
    notes: [{ content: 'Mind the cart' }],
    files: ['/no/file'],
  }
  const created = await port.taskCreate(caller, { ...request, relation: 'subtask-of' })
  const taskId = rawOf(created.id)
  expect(created).toMatchObject({
    name: 'Write the tests',
    places: [{ name: 'repository@write-the-tests (planned)', planned: true, path: null }],
    notes: [{ version: 1 }],
    relation: 'subtask-of',
    errors: [{ path: '/no/file' }],
  })
  expect(await app.getTask(taskId)).toMatchObject({
    notStarted: true,
    relations: [{ relation: 'subtask-of', taskId: parent.taskId }],
  })
  // The request names no agent, and the new task is recorded with the same adapter as the
  // caller's.
  expect(await app.getTaskCreatorAgent(taskId)).toMatchObject({ adapterId, accountId: null })
  expect(await repository.git('branch', '--list', 'write-the-tests')).toBe('')

  // An unknown place is refused with the names of those that exist, so the caller can choose
  // again.
  await expect(port.sessionStart(caller, { taskId, place: 'nowhere' })).rejects.toThrow(
    'repository@write-the-tests (planned)',
  )
  // No prompt is passed, so the session receives the one stored with the task. Starting also turns
  // the planned place into a real one, which then resolves without regard to case.
  const started = await port.sessionStart(caller, { taskId, role: 'delegate', name: 'Tester' })
  if (started.kind !== 'started') throw new Error('It was not started')
  expect(started.row).toMatchObject({ name: 'Tester', promptDelivery: 'sent' })
  expect((await prompts(2))[1]).toContain('Write the tests')
  expect(root.db.getSessionStarter(started.sessionId)).toMatchObject({ sessionId: caller, role: 'delegate' })
  expect(port.resolvePlace(taskId, 'Repository@write-the-tests', 'place').kind).toBe('repo')
  // The started session sits on the sub-task, which already has the caller's task as its parent
  // and cannot gain a second.
  await expect(port.taskCreate(started.sessionId, { prompt: 'Up', relation: 'parent-of' })).rejects.toThrow(
    'already has a parent',
  )
  await port.sessionPrompt(caller, started.sessionId, { message: 'One more thing' })
  expect((await prompts(3))[2]).toContain('One more thing')

  // A stranger's task needs the person, and nothing is made before they agree.
  const stranger = await app.createTask('Stranger', 'Not yours')
  const outside = { taskId: stranger.id, newPlace: { repoId: at.repoId, branchName: 'visit' } }
  expect(await port.sessionStart(caller, outside)).toMatchObject({
    kind: 'needs-approval',
    mode: null,
    facts: { outsideFamily: true },
  })
  expect(await repository.git('branch', '--list', 'visit')).toBe('')
  // The identical request plus `taskApproved` goes through, so the flag is all that separates
  // asking from acting.
  expect((await port.sessionStart(caller, { ...outside, taskApproved: true })).kind).toBe('started')

  // Whoever is to pick another agent hears of the worktree that is there.
  const signedOut = new AdapterAuthRequiredError(adapterId, 'Scripted', [])
  // Fails just the next start. The worktree is made before the session, so it outlives the
  // failure, and the error must name it or a retry would not know to reuse it.
  vi.spyOn(root.agent, 'startSession').mockRejectedValueOnce(signedOut)
  const newPlace = { repoId: at.repoId, branchName: 'retry' }
  await expect(port.sessionStart(caller, { newPlace })).rejects.toThrow(/is there now: pass place worktree:\w+,/)
  // The start gave no `taskId`, so the new place landed on the caller's own task.
  expect(port.resolvePlace(parent.taskId, 'repository@retry', 'place').kind).toBe('repo')

  // A worktree the user made and attached must survive the cleanup, unlike the one created for the
  // task.
  const madeByHand = await repository.addWorktree('by-hand')
  await app.attachFolderToTask({ taskId, cwd: madeByHand })
  const { worktrees } = await port.taskArchivePlan(taskId, true)
  // The worktrees from the plan are handed back in, tying the cleanup to what the plan listed.
  // Deletion has its own promise, so it is awaited separately from the archiving.
  const { cleanup } = await port.taskArchive(caller, taskId, true, worktrees)
  expect(await cleanup).toEqual({ deleted: [{ name: 'write-the-tests', branchDeleted: true }], kept: [], failures: [] })
  // Takes the folder from the agent's own `session/new` request, which proves that the directory
  // it really worked in is gone.
  expect(
    existsSync(
      agent.received('session/new').findLast(({ params }) => String(params.cwd).endsWith('write-the-tests'))!.params
        .cwd as string,
    ),
  ).toBe(false)
  expect(existsSync(madeByHand)).toBe(true)

  // Archiving the task the caller itself runs on must not end its session, or the agent would be
  // cut off in the middle of its own call.
  await port.taskArchive(caller, parent.taskId, false)
  expect(root.agent.getLiveSessionsForWorktree(parent.place.worktreeId, null)).toMatchObject([
    { state: expect.not.stringMatching('terminated') },
  ])
})
