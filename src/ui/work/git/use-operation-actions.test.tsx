/*
 * Runs the actions on a paused git operation, and the pull and push beside them, in a real browser
 * window with a scripted git client. Each test mounts a small page that calls the hooks, lets the
 * fake `git` answer or throw, and then checks the notice, the toast or the arguments that reached
 * git. The hooks get their state from `git.status` and from the query cache, so a test moves the
 * story on by changing what `status` returns or by writing to the cache. Checks that something is
 * absent come after a wait for something visible or for a frame, because `query()` looks only
 * once.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { StatusAnswer } from '#common/git/status.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useWorkingSummary } from '#ui/changes/data/scope-files.ts'
import { useWorktreeStatus } from './worktree-git-state.ts'
import { PausedOperationNotice } from '#ui/changes/sync/sync-rows.tsx'
import { useSyncActions } from '#ui/changes/sync/use-sync-actions.tsx'
import { useOperationActions } from './use-operation-actions.tsx'

/**
 * The empty lists let readers such as `usePausedOperation` take `conflicted.length` without a
 * check. Without `operation` in `more` the key is missing, which means that nothing is paused. The
 * cast hides fields that are left out, so a test must pass those that its code reads.
 */
const statusOf = (more: Partial<StatusAnswer>) =>
  ({ branch: 'login', staged: [], unstaged: [], untracked: [], conflicted: [], ...more }) as StatusAnswer

/** The notice of the test before may lie over the button. */
async function press(name: string) {
  const button = page.getByRole('button', { name })
  await expect.element(button).toBeVisible()
  await expect.element(button).not.toHaveAttribute('aria-disabled', 'true')
  // The event goes straight to the element, so whatever lies over it cannot catch the click. It
  // must bubble, because React listens at the root. A dispatched event doesn't wait for the button
  // to be ready, hence the checks before it.
  button.element().dispatchEvent(new MouseEvent('click', { bubbles: true }))
}

test('a question to abort goes with its operation, and does not come back with the next one', async () => {
  function Menu() {
    const { onAbort, dialog } = useOperationActions('/shop')
    return (
      <>
        <button type="button" onClick={({ currentTarget }) => onAbort(() => currentTarget.focus())}>
          Abort
        </button>
        {dialog}
      </>
    )
  }
  const { queryClient } = await openTestWindow({
    pages: { dashboard: Menu },
    client: { git: { status: async () => statusOf({ operation: 'rebase' }), declareInterest: async () => {} } },
  })
  // Writes under the key that `useWorktreeStatus` reads, so the open dialog sees the change at
  // once, without another call to git.
  const show = (status: StatusAnswer) => queryClient.setQueryData(queryKeys.gitStatus('/shop'), status)
  const question = page.getByRole('alertdialog')
  show(statusOf({ operation: 'rebase' }))
  const opener = page.getByRole('button', { name: 'Abort' })
  await opener.click()
  await expect.element(question).toBeVisible()
  // With no operation left, the effect in `AbortOperationDialog` calls `onClose`, which clears the
  // remembered question and then gives the focus back to the opener.
  show(statusOf({}))
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(opener).toHaveFocus()
  show(statusOf({ operation: 'merge' }))
  await opener.click()
  await expect.element(question).toHaveTextContent('merge')
  show(statusOf({}))
  await expect.element(question).not.toBeInTheDocument()
  // A question that was merely hidden would return here, since a merge is paused again. It stays
  // away only if the hook has forgotten that it was asked.
  show(statusOf({ operation: 'merge' }))
  // Gives React a frame to render the new status; without it the check below could pass before a
  // wrong dialog had time to appear.
  await new Promise(requestAnimationFrame)
  expect(question.query()).toBeNull()
})

test.each(['Continue rebase', 'Pull'])('what %s has going on is not said to be paused until it stops', async (name) => {
  // Holds whichever action the case starts, continue or pull, in its pending state until the test
  // resolves it.
  const stop = Promise.withResolvers<void>()
  const status = statusOf({ operation: 'rebase', upstream: null })
  function Notice() {
    const { onContinue } = useOperationActions('/shop')
    const { run } = useSyncActions({ path: '/shop', repoId: 'shop' }, status, undefined)
    return (
      <>
        <PausedOperationNotice
          onResolve={null}
          path="/shop"
          status={status}
          onContinue={onContinue}
          onAbort={() => {}}
        />
        <button type="button" onClick={() => run('pull')}>
          Pull
        </button>
      </>
    )
  }
  const continueOperation = () => stop.promise.then(() => ({ conflicted: false }) as const)
  await openTestWindow({
    pages: { dashboard: Notice },
    client: { git: { status: async () => status, continueOperation, pull: () => stop.promise } },
  })
  await page.getByRole('button', { name }).click()
  await expect.element(page.getByText('The rebase is going on')).toBeVisible()
  // Both are looked up once, without waiting, which is sound because the line before has already
  // waited for the other wording.
  expect([page.getByText('Rebase paused').query(), page.getByRole('button', { name: 'Abort rebase' }).query()]).toEqual(
    [null, null],
  )
  // The status still names a rebase after the action has settled, so the same notice has to go
  // back to saying that it is paused.
  stop.resolve()
  await expect.element(page.getByText('Rebase paused')).toBeVisible()
})

test('the notice of a rebase that could not go on leaves its buttons free', async () => {
  await page.viewport(900, 700)
  const status = statusOf({ operation: 'rebase' })
  function Notice() {
    const { onContinue } = useOperationActions('/shop')
    return (
      <PausedOperationNotice onResolve={null} path="/shop" status={status} onContinue={onContinue} onAbort={() => {}} />
    )
  }
  let tries = 0
  const continueOperation = async () => {
    // Counted before the throw, so that a failed attempt counts too. The hook catches the error
    // and shows a toast, and the mutation ends without staying pending.
    tries += 1
    throw new Error('The hook refused the commit')
  }
  await openTestWindow({
    pages: { dashboard: Notice },
    client: { git: { status: async () => status, continueOperation } },
  })
  const button = page.getByRole('button', { name: 'Continue rebase' })
  await button.click()
  await expect.element(page.getByText('The hook refused the commit')).toBeVisible()
  // A real click, unlike `press`: it needs a button that can be reached and is enabled. A notice
  // that stayed busy after the failure, or was covered by the toast, would fail here.
  await button.click({ timeout: 5_000 })
  await expect.poll(() => tries).toBe(2)
})

test.each([
  { how: 'is over, though changes that were put aside conflict', next: undefined, told: 'The rebase is done' },
  { how: 'has gone on to the next conflicts', next: 'rebase', told: 'The rebase has stopped at conflicts' },
] as const)('a rebase that $how is not said to have stayed where it was', async ({ next, told }) => {
  // Shared by the two fakes: the hook reads the status once for the name of the operation, and
  // again after `conflicted: true` to see whether one is still paused.
  let operation: StatusAnswer['operation'] = 'rebase'
  function Menu() {
    const { onContinue } = useOperationActions('/shop')
    return (
      <button type="button" onClick={onContinue}>
        Continue
      </button>
    )
  }
  await openTestWindow({
    pages: { dashboard: Menu },
    client: {
      git: {
        status: async () => statusOf(operation ? { operation } : {}),
        continueOperation: async () => {
          // Must change before the answer returns, because the second status read decides the
          // toast. With `undefined` the rebase is over and only the person's own changes conflict;
          // with `'rebase'` it has stopped again.
          operation = next
          return { conflicted: true, files: [{ path: 'price', kind: 'both-modified' }] }
        },
      },
    },
  })
  await press('Continue')
  await expect.element(page.getByText(told)).toBeVisible()
})

test.each([
  { where: 'a menu', showsFiles: false, expected: ['price', 'new'] },
  { where: 'the list of the changed files', showsFiles: true, expected: ['price'] },
])('a rebase goes on from $where with what the person means', async ({ showsFiles, expected }) => {
  const stagedNow = ['price']
  // Maps `stagedNow` anew on each call, so a later push shows in the next answer but not in those
  // already given.
  const readStatus = () =>
    statusOf({ operation: 'rebase', staged: stagedNow.map((path) => ({ path, status: 'modified' })) })
  const status = readStatus()
  function Changes() {
    useWorkingSummary('/shop')
    const { onContinue } = useOperationActions('/shop', { showsFiles })
    return (
      <PausedOperationNotice onResolve={null} path="/shop" status={status} onContinue={onContinue} onAbort={() => {}} />
    )
  }
  function Page() {
    // Mounts `Changes` only when a status is in the cache, so the first reading, with just `price`
    // staged, comes before the hook can be used.
    return useWorktreeStatus('/shop') && <Changes />
  }
  const asked: unknown[] = []
  await openTestWindow({
    pages: { dashboard: Page },
    client: {
      git: {
        status: async () => readStatus(),
        declareInterest: async () => {},
        diffWorkingSummary: async () => ({ files: [], untrackedFolders: [] }),
        continueOperation: async (_path, options) => {
          // Noted before the throw, so the test sees which paths the hook expected to find staged,
          // even though the call is refused.
          asked.push(options?.expected?.stagedPaths)
          throw new CodedError('INDEX_CHANGED', 'Changed', { data: { changedPaths: ['price'] } })
        },
      },
    },
  })
  await expect.element(page.getByRole('button', { name: 'Continue rebase' })).toBeVisible()
  // Git now has `price` and `new` staged, while the page was drawn with `price` alone. From a menu
  // the hook takes the fresh status and expects both; beside the file list it expects what was
  // shown, `price`.
  stagedNow.push('new')
  await press('Continue rebase')
  await expect.element(page.getByText('What is staged of price has changed since you looked')).toBeVisible()
  expect(asked).toEqual([expected])
})

test('a person learns that a rebase did not go on, though git could not even say how it stands', async () => {
  function Menu() {
    const { onContinue } = useOperationActions('/shop')
    return (
      <button type="button" onClick={onContinue}>
        Continue
      </button>
    )
  }
  // Fails before the hook reaches its own `try`, so the error arrives at the mutation's `onError`.
  // That is why the client needs no `continueOperation`.
  const status = async () => {
    throw new Error('The worktree is gone')
  }
  await openTestWindow({ pages: { dashboard: Menu }, client: { git: { status } } })
  await press('Continue')
  await expect.element(page.getByText('The worktree is gone')).toBeVisible()
})

/** A page with that one action, for a branch of that status. */
const pageWith = (action: 'pull' | 'push', status: StatusAnswer) =>
  function Actions() {
    // `status` is fixed when the page is made, so the hook keeps seeing the same branch state
    // whatever the action does.
    const { run } = useSyncActions({ path: '/shop', repoId: 'shop' }, status, undefined)
    return (
      <button type="button" onClick={() => run(action)}>
        {action}
      </button>
    )
  }

test.each([
  { how: 'waits at conflicts', operation: 'merge', told: 'The merge waits for 1 conflicting file' },
  { how: 'is over, though changes that were put aside conflict', operation: undefined, told: 'The pull is done' },
] as const)('a pull that $how is not said to have failed', async ({ operation, told }) => {
  const conflicted = [{ path: 'price', kind: 'both-modified' } as const]
  // Spreading `undefined` adds nothing, so the second case has a conflicting file but no
  // `operation`. The pull fails with the same code in both cases, and only this difference
  // separates the two messages.
  const status = statusOf({ upstream: null, conflicted, ...(operation && { operation }) })
  const pull = async () => {
    throw new CodedError('MERGE_CONFLICT', 'Unable to complete pull due to conflicts which must be resolved.')
  }
  await openTestWindow({
    pages: { dashboard: pageWith('pull', status) },
    client: { git: { status: async () => status, pull } },
  })
  await press('pull')
  await expect.element(page.getByText(told)).toBeVisible()
  expect(page.getByText('Unable to pull').query()).toBeNull()
})

test('whoever pulls while both sides have new commits chooses how they come together', async () => {
  const status = statusOf({ upstream: 'origin/login' })
  const merged: string[][] = []
  const git = {
    status: async () => status,
    pull: async () => {
      throw new CodedError('PULL_DIVERGED', 'Choose one with `git config pull.rebase false`')
    },
    merge: async (...asked: string[]) => {
      merged.push(asked)
      return { conflicted: false } as const
    },
  }
  await openTestWindow({ pages: { dashboard: pageWith('pull', status) }, client: { git } })
  await press('pull')
  await press('Merge with Git')
  // The branch to merge is the `upstream` of the status. The nested array also proves that merge
  // was called exactly once; polling is needed because the click doesn't wait for the call.
  await expect.poll(() => merged).toEqual([['/shop', 'origin/login']])
})

test('after a push that was refused, the page asks the remote what is new', async () => {
  const status = statusOf({ upstream: 'origin/login' })
  const fetched: string[] = []
  const git = {
    status: async () => status,
    push: async () => {
      throw new CodedError('COMMAND_FAILED', 'Remote contains work you do not have locally; fetch first')
    },
    fetchRepoRemotes: async (repoIds: readonly string[]) => {
      // Collects ids over all calls, so a second fetch of the same repository would make the list
      // longer and fail the comparison below.
      fetched.push(...repoIds)
      return repoIds.map((repoId) => ({ repoId, ok: true as const }))
    },
  }
  await openTestWindow({ pages: { dashboard: pageWith('push', status) }, client: { git } })
  await press('push')
  await expect.poll(() => fetched).toEqual(['shop'])
})
