/*
 * Drives the start of a draft's session, partly by calling `startFromDraft` with a stubbed client
 * and partly by clicking a button in a test window. The drafts sit in the shared `taskDrafts`
 * store, so the tests keep theirs apart by task and draft id. What ties the cases together is the
 * record that a start leaves in the draft, `startIds` and `startedText`: it decides whether a
 * later attempt, another window or a changed text belongs to the same session.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { emptyDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { sessionDrafts, type PromptDraft } from './session-drafts.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { createStartIds, startFromDraft, type DraftStart } from './start-from-draft.ts'
import { taskPromptDraft } from '#ui/tasks/composer/session-draft/task-prompt-draft.ts'
import { useDiscardDraft } from '#ui/tasks/composer/session-draft/use-discard-draft.tsx'
import { useStartDraft } from '#ui/tasks/composer/session-draft/use-start-draft.ts'

/**
 * Taken from the function's signature, because start-from-draft.ts doesn't export its
 * `StartClient`.
 */
type StartClient = Parameters<typeof startFromDraft>[0]

/**
 * The place is already given, and with one `startFromDraft` skips `createPlace`, so clients for
 * this button need no `createTaskWorktree`.
 */
function StartButton({ draft: ref, prompt, text }: { draft: DraftStart['ref']; prompt: PromptDraft; text: string }) {
  const start = useStartDraft({ ref, prompt, startedFrom: { surface: 'task' }, awaitsSignIn: false, onLanded() {} })
  const agent = { adapterIdOverride: 'codex' } as DraftStart['agent']
  const place = { worktreeId: 'tree', worktreePath: '/trees/cart', repoId: 'repo' }
  const request = { text, agent, isPinned: false, strategy: undefined, place, repo: undefined, restorePlace: undefined }
  // `startedText` is read at the click, not at render, while `text` stays what the test passed in.
  return <button onClick={() => start.mutate({ ...request, startedText: prompt.read().text })}>Start</button>
}

test('another attempt to start a draft asks for the same session, in the worktree of the first', async () => {
  await taskDrafts.load()
  const ref = { taskId: 'task', draftId: 'draft' }
  const value = { strategy: 'new-branch', branch: 'main', worktree: true, branchName: 'Mend it ' } as const
  // `createPlace` needs `branchTarget` from the draft and `repo` from the start, and throws if
  // either is missing.
  taskDrafts.update(ref, () => ({ ...emptyDraft, branchTarget: { repoId: 'repo', value } }))

  const createTaskWorktree = vi
    .fn<BackendClient['app']['createTaskWorktree']>()
    .mockResolvedValue({ worktreeId: 'tree', worktreePath: '/trees/mend-it' } as never)
  // Only the first call fails. The draft has its ids and its worktree by then, since both are
  // written before `startSession` is called.
  const startSession = vi
    .fn<BackendClient['agent']['startSession']>()
    .mockRejectedValueOnce(new Error('No answer'))
    .mockImplementation(async ({ sessionId }) => ({ sessionId: sessionId! }) as never)
  const client = { app: { createTaskWorktree }, agent: { startSession } } as unknown as StartClient
  // Without a `place`, the first attempt goes through `createPlace`.
  const start: DraftStart = {
    ref,
    text: 'Mend it',
    startedText: 'Mend it',
    startedFiles: [],
    attachments: [],
    agent: { adapterIdOverride: 'codex' } as DraftStart['agent'],
    strategy: undefined,
    reviewItemIds: [],
    place: undefined,
    repo: { id: 'repo', path: '/code/shop' },
    startedFrom: { surface: 'task' },
    attempt: new AbortController().signal,
  }
  await expect(startFromDraft(client, start)).rejects.toThrow('No answer')
  // The pane finds the place by what the draft remembers.
  const { workdirKey, startIds } = taskDrafts.local.read(keyOf(ref)) ?? emptyDraft
  // `worktreeKeyOf('task', 'tree')` gives this key. `createPlace` stores it and removes
  // `branchTarget` in the same update.
  expect(workdirKey).toBe('task:tree')
  // The second attempt has to bring the place along: `branchTarget` is gone from the draft, so
  // `createPlace` would throw.
  const place = { worktreeId: 'tree', worktreePath: '/trees/mend-it', repoId: 'repo' }
  expect(await startFromDraft(client, { ...start, place })).toBe(startIds?.sessionId)
  // Another window that starts the same draft at once gets the same worktree by this id.
  expect(createTaskWorktree).toHaveBeenCalledExactlyOnceWith('task', expect.anything(), startIds?.sessionId)
  // Whole requests are compared, so `initialPromptId` has to repeat as well as `sessionId`.
  const [[first], [second]] = startSession.mock.calls as [[object], [object]]
  expect(second).toEqual(first)
  expect(second).toMatchObject({ ...startIds, ...place, initialPrompt: 'Mend it', adapterId: 'codex' })
})

test('two windows that start the same draft at once ask for one session', async () => {
  await taskDrafts.load()
  const ref = { taskId: 'task', draftId: 'shared' }
  taskPromptDraft(ref).setText('Mend it')
  const shared = taskDrafts.local.read(keyOf(ref))!
  // An empty answer is enough, because `startFromDraft` returns the id it sent and ignores what
  // comes back.
  const client = { agent: { startSession: async () => {} } } as unknown as StartClient
  const start: DraftStart = {
    ref,
    text: 'Mend it',
    startedText: 'Mend it',
    startedFiles: [],
    attachments: [],
    agent: { adapterIdOverride: 'codex' } as DraftStart['agent'],
    strategy: undefined,
    reviewItemIds: [],
    place: { worktreeId: 'tree', worktreePath: '/trees/mend-it', repoId: 'repo' },
    repo: undefined,
    startedFrom: { surface: 'task' },
    attempt: new AbortController().signal,
  }
  // The signal never aborts, so this is an id and not `undefined`, which the assertion `first!`
  // below relies on.
  const first = await startFromDraft(client, start)
  // As the other window has it, which hasn't heard of the start.
  taskDrafts.update(ref, () => shared)
  // `createStartIds` would make a new random id, so the ids match only if the draft still yields
  // its `startIds` after the snapshot is put back.
  expect(await startFromDraft(client, start)).toBe(first)

  // Somebody was still dictating while the files of the prompt were uploaded.
  taskPromptDraft(ref).setText('Mend it today')
  await startFromDraft(client, start)
  // The start sent 'Mend it' and recorded that as `startedText`, but the draft now says 'Mend it
  // today', so words are left that the session did not get.
  expect(taskDrafts.keepUnsent(ref, first!)).toBe(true)
})

test('a picture that is added while a session starts, or after that, stays in the draft', async () => {
  await taskDrafts.load()
  const ref = { taskId: 'task', draftId: 'pictures' }
  const picture = (id: string) => ({ id, name: id, mimeType: 'image/png', path: `/${id}` })
  const prompt = taskPromptDraft(ref)
  // This one has a `blob` and no `path`, unlike the results of `picture`, so it still has to be
  // uploaded.
  const before = { id: 'before', name: 'before', mimeType: 'image/png', blob: new Blob(['…']) }
  prompt.write({ text: 'Mend it', attachments: [before] })
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockRejectedValue(new Error('No answer'))
  // Adding the second picture inside the upload places it between the click and `startSession`,
  // when the start has already taken its list of attachments.
  async function uploadAttachment() {
    prompt.setAttachments([...prompt.read().attachments, picture('meanwhile')])
    return picture('before')
  }
  await openTestWindow({
    pages: { dashboard: () => <StartButton draft={ref} prompt={prompt} text="Mend it" /> },
    client: { agent: { startSession, uploadAttachment } },
  })
  await page.getByRole('button', { name: 'Start' }).click()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledOnce())
  // The uploaded picture replaces 'before' and 'meanwhile' survives. Writing back a list read
  // before the upload would lose it.
  expect(prompt.read().attachments).toMatchObject([{ id: 'before' }, { id: 'meanwhile' }])
  // With only the picture that was there at the click, nothing in the draft is unsent. Adding
  // 'after' below turns the answer to true.
  prompt.setAttachments([picture('before')])
  const { sessionId } = startSession.mock.lastCall![0]
  expect(taskDrafts.keepUnsent(ref, sessionId!)).toBe(false)
  prompt.setAttachments([picture('before'), picture('after')])
  expect(taskDrafts.keepUnsent(ref, sessionId!)).toBe(true)
})

test('a window that has not heard of the wait for a sign-in ends it too, so that only one agent starts', async () => {
  const task = { id: 'waiting', name: 'Cart', hasLaunchSession: true } as TaskSummary
  // A prompt with fixed content, whose `setAttachments` does nothing.
  const prompt = { read: () => ({ text: 'Mend it', attachments: [] }), setAttachments() {} } as unknown as PromptDraft
  // Both stubs write to one list, so the check covers their order too: the wait has to end before
  // the agent starts. `StartButton` passes `awaitsSignIn: false`, so that flag can't be what
  // triggers the first call.
  const calls: string[] = []
  const draft = { taskId: task.id, draftId: 'draft' }
  await openTestWindow({
    pages: { dashboard: () => <StartButton draft={draft} prompt={prompt} text="Mend it" /> },
    client: {
      app: { listTasks: async () => [task], cancelTaskSignInWait: async () => void calls.push('end the wait') },
      agent: {
        startSession: async ({ sessionId = '' }) => {
          calls.push('start')
          return { sessionId } as Awaited<ReturnType<BackendClient['agent']['startSession']>>
        },
      },
    },
  })
  await page.getByRole('button', { name: 'Start' }).click()
  await vi.waitFor(() => expect(calls).toEqual(['end the wait', 'start']))
})

// In the first row the text equals `startedText`, so the draft lands once and keeps its
// `startIds`. In the second, 'Mend it today' differs from 'Mend it': nothing lands and `startIds`
// is removed, so that the next start makes new ids.
test.each([
  { name: 'a draft gives way to the session that another window has started with it', text: 'Mend it', landings: 1 },
  { name: 'a draft stays for the words that its session did not get', text: 'Mend it today', landings: 0 },
])('$name', async ({ text, landings }) => {
  await taskDrafts.load()
  // Both rows write to the same store, and a random id keeps the second from finding the first
  // one's draft.
  const ref = { taskId: 'task', draftId: crypto.randomUUID() }
  const [startIds, onLanded] = [createStartIds(), vi.fn<() => void>()]
  // The state that a start in another window leaves behind. This window never calls `mutate`.
  taskDrafts.update(ref, (draft) => ({ ...draft, text, startIds, startedText: 'Mend it' }))
  const prompt = taskPromptDraft(ref)
  function Draft() {
    useStartDraft({ ref, prompt, startedFrom: { surface: 'task' }, awaitsSignIn: false, onLanded })
    return null
  }
  const session = { id: startIds.sessionId, state: 'idle' } as SessionRecord
  const { queryClient } = await openTestWindow({ pages: { dashboard: Draft } })
  // The session is listed only after the hook has mounted, so the hook has to react to the change
  // of the cache.
  queryClient.setQueryData(queryKeys.agentSessions(), [session])
  // With no landings expected, the first check holds from the outset, and it is the one on
  // `startIds` that makes this wait.
  await vi.waitFor(() => {
    expect(onLanded).toHaveBeenCalledTimes(landings)
    expect(taskDrafts.local.read(keyOf(ref))?.startIds).toEqual(landings ? startIds : undefined)
  })
})

test('what was changed since a start without an answer gets a session of its own', async () => {
  await taskDrafts.load()
  const ref = { taskId: 'task', draftId: 'changed' }
  const startIds = createStartIds()
  taskDrafts.update(ref, (draft) => ({ ...draft, text: 'Mend it today', startIds, startedText: 'Mend it' }))
  const startSession = vi
    .fn<BackendClient['agent']['startSession']>()
    .mockImplementation(async ({ sessionId }) => ({ sessionId: sessionId! }) as never)
  const { queryClient } = await openTestWindow({
    pages: { dashboard: () => <StartButton draft={ref} prompt={taskPromptDraft(ref)} text="Mend it today" /> },
    client: { agent: { startSession } },
  })
  // The unanswered start did create a session, which is listed under the old id before the click.
  queryClient.setQueryData(queryKeys.agentSessions(), [{ id: startIds.sessionId, state: 'spawning' } as SessionRecord])
  await page.getByRole('button', { name: 'Start' }).click()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledOnce())
  const [{ sessionId, initialPrompt }] = startSession.mock.lastCall!
  // The old session was asked for 'Mend it', so the longer text must not go out under its id.
  expect([initialPrompt, sessionId === startIds.sessionId]).toEqual(['Mend it today', false])
})

test('a draft that is discarded takes nothing from the session that it has become', async () => {
  await taskDrafts.load()
  const ref = { taskId: 'task', draftId: 'become' }
  const startIds = createStartIds()
  taskDrafts.update(ref, (draft) => ({ ...draft, text: 'Mend it', startIds, startedText: 'Mend it' }))
  // The session has a draft of its own, found by the session's id and separate from the task draft
  // that is discarded below.
  const next = sessionDrafts.draftOf(startIds.sessionId)
  next.setText('And test it')
  function Tabs() {
    const { dialog, onCloseDraft } = useDiscardDraft({ closeDraft() {} })
    return (
      <>
        <button onClick={() => onCloseDraft(keyOf(ref))}>Close</button>
        {dialog}
      </>
    )
  }
  const { queryClient } = await openTestWindow({ pages: { dashboard: Tabs } })
  queryClient.setQueryData(queryKeys.agentSessions(), [{ id: startIds.sessionId, state: 'idle' } as SessionRecord])
  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Discard' }).click()
  // Waiting for the task draft to go matters, as the last check would also pass before the discard
  // had done anything.
  await vi.waitFor(() => expect(taskDrafts.local.read(keyOf(ref))).toBeUndefined())
  expect(next.read().text).toBe('And test it')
})
