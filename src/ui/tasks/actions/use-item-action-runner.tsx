/*
 * Turns a fired action into a task or a session and tells the person when that fails. A task start
 * passes through a mutation that allows one pending start per item: agent and repository are
 * settled first, then the task is launched, counted and reported through `run.onStarted`. A
 * session start goes straight to the backend and may be reported as soon as the session is listed.
 * If it is refused for want of a sign-in, the dialog opens, which the caller must render, and
 * `lastStart` lets the same start run again afterwards.
 */
import { useMutation, useMutationState, useQueryClient, type Mutation } from '@tanstack/react-query'
import { useRef, useState, type ReactNode } from 'react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { textOf } from '#common/json/read.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { LaunchTaskInput } from '#common/tasks/launch.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { AdapterAuthModal } from '#ui/session/sign-in/adapter-auth-modal.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'
import { cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import { orgBlockedTitles } from '#ui/work/agents/organisation.ts'
import { maybeShowNotificationIntro } from '#ui/shell/notifications/notification-intro.ts'
import { CloneFolderTakenError, cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import { launchOnce } from '#ui/tasks/launch/launch-once.ts'
import { readLaunchRepoState } from '#ui/tasks/launch/links/read-pasted-link.ts'
import { resolveActionAgent, type ResolvedActionAgent } from './agent-pick.ts'
import { itemActionFiredEvent, type ItemActionRun, type ItemAgentPick } from '#ui/work/items/item-action.ts'
import { launchFactsOf, placeOfItem, resolveItemRepository } from '#ui/work/items/item-place.ts'
import { whenSessionListed } from './when-session-listed.ts'

/** What one start in a task tells the place that asked for it. */
export interface SessionRunHandle {
  /** The person is led to the session, as soon as it is listed. */
  navigates: boolean
  /**
   * Called once the start request has succeeded; a listed session may have led to `onStarted`
   * before that. A failed start skips it.
   */
  fired: (pick: Pick<ItemAgentPick, 'adapterId' | 'overrides'>) => void
  /** However the start ends. */
  settle: () => void
}

export interface ItemStartFailure {
  reason: 'auth-required' | 'failed'
  adapterId: string
  accountId: string | null
  authMethods?: readonly AuthMethodDescriptor[] | undefined
  message?: string | undefined
  taskId?: string | undefined
  worktreeId?: string | undefined
}

export interface ItemActionRunner {
  /** Launches a task for an issue or pull request, with one agent in the right repository. */
  startTaskFromItem: (item: DashboardItem, run: ItemActionRun, picked?: ItemAgentPick) => void
  /** Starts a session in a task that is there. @uncalled */
  startSessionForItem: (
    request: StartSessionRequest,
    initialPrompt: string,
    run: ItemActionRun,
    originItemId: string,
    handle: SessionRunHandle,
  ) => Promise<void>
  /** @uncalled */
  reportStartFailure: (failure: ItemStartFailure, originItemId: string) => void
  /** The items whose tasks are being started, wherever that was asked for. */
  startingItemIds: readonly string[]
  dialog: ReactNode
}

interface PreparedLaunch {
  input: LaunchTaskInput
  pick: ItemAgentPick
  isPicked: boolean
}

interface ItemStart {
  item: DashboardItem
  run: ItemActionRun
  picked?: ItemAgentPick | undefined
}

/**
 * Shared by all users of the hook, so a start made in one component is seen, and not repeated, in
 * the others.
 */
const mutationKey = ['start-task-from-item']

interface SignIn {
  failure: ItemStartFailure
  originItemId: string
}

/** Runs the actions that a person fires on tasks, issues and pull requests. */
export function useItemActionRunner(): ItemActionRunner {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const [signIn, setSignIn] = useState<SignIn | null>(null)
  /** The last session that was asked for: once the agent is signed in, it is started again. */
  const lastStart = useRef<{ originItemId: string; again: () => void }>(undefined)
  const { agent, app, git, insights } = client

  const { mutate } = useMutation({ mutationKey, mutationFn: startTask })
  const startingItemIds = useMutationState({
    filters: { mutationKey, status: 'pending' },
    // Variables are untyped in the mutation cache. The key in the filter is what makes this cast
    // hold, so nothing else may mutate under it.
    select: ({ state }) => (state.variables as ItemStart).item.id,
  })

  /** One start at a time for each item, whichever list or page it is asked for in. */
  function begin(start: ItemStart): void {
    const isOfItem = ({ state }: Mutation) => (state.variables as unknown as ItemStart).item.id === start.item.id
    // A second start for a pending item is dropped without a message; starts for other items run
    // side by side.
    if (queryClient.isMutating({ mutationKey, predicate: isOfItem }) === 0) mutate(start)
  }

  // Catches what is thrown, so the mutation itself ends as a success and the failure is told here.
  // A retry goes through `begin` with the same `start`; it gets through because this mutation is
  // over by then.
  async function startTask(start: ItemStart): Promise<void> {
    const { item, run, picked } = start
    try {
      const launch = await prepareLaunch(item, run, picked)
      if (launch) await launchTask(item, run, launch)
    } catch (err) {
      tellLaunchFailure(err, () => begin(start))
    }
  }

  /** Answers nothing when the person was told why there is no task, or is asked for more. */
  async function prepareLaunch(
    item: DashboardItem,
    run: ItemActionRun,
    picked: ItemAgentPick | undefined,
  ): Promise<PreparedLaunch | undefined> {
    const { action, surface } = run.request
    const pick = picked ? { is: 'agent' as const, ...picked } : await resolveActionAgent(action, client, queryClient)
    if (pick.is !== 'agent') return tellNoAgent(pick, run.openAgentSettings)
    if (pick.blockedByOrg) return void toast.error({ title: pick.blockedByOrg })
    // Comes after the agent checks, so that nothing is cloned for a launch that has no agent or is
    // blocked.
    const place = resolveItemRepository(item, await readLaunchRepoState({ ...client, queryClient }))
    if (place.kind === 'ask') {
      run.onNeedsResources(item, place.reason)
      return undefined
    }
    const repo =
      place.kind === 'local' ? place.repo : await clone(place.url, () => run.onNeedsResources(item, 'folder-taken'))
    if (!repo) return undefined
    const { blockedByOrg: _none, is: _is, ...agentPick } = pick
    const input: LaunchTaskInput = {
      ...agentPick,
      ...launchFactsOf(item),
      prompt: action.content,
      repos: [placeOfItem(item, repo)],
      startedFrom: { surface },
    }
    return { input, pick, isPicked: picked !== undefined }
  }

  // Answers undefined instead of throwing, so a failed clone gets its own toast and not the launch
  // error with its retry. If the folder is taken, the person is asked for resources as well.
  async function clone(url: string, onFolderTaken: () => void) {
    try {
      return await cloneOrAdoptRepository(app, git, queryClient, { url })
    } catch (err) {
      toast.error({ title: translate('actions.error.clone'), cause: err })
      if (err instanceof CloneFolderTakenError) onFolderTaken()
      return undefined
    }
  }

  async function launchTask(item: DashboardItem, run: ItemActionRun, prepared: PreparedLaunch): Promise<void> {
    const { input, pick, isPicked } = prepared
    // The pair is encoded rather than joined so that two ids can't run together: `a-b` with `c`
    // and `a` with `b-c` would both join to `a-b-c`.
    const key = JSON.stringify([item.id, run.request.action.id])
    const { taskId, result } = await launchOnce({ app, queryClient }, key, input)
    void maybeShowNotificationIntro(client, queryClient)
    const fired = itemActionFiredEvent(run, pick, isPicked, taskId, item.kind)
    // The insights count it. A count that fails is no failure of the launch.
    void insights.recordActionFired(fired).catch(() => {})
    // Errors can come along with a task that does exist, so this warns and still goes on to
    // `onStarted`.
    if (result && result.errors.length > 0) {
      toast.warning({
        title: translate('taskComposer.partialLaunchTitle'),
        items: result.errors.map(({ error }) => ({ primary: error })),
      })
    }
    run.onStarted({ itemId: taskId, originItemId: item.id, worktreeId: result?.worktrees[0]?.worktreeId })
  }

  async function startSessionForItem(
    request: StartSessionRequest,
    initialPrompt: string,
    run: ItemActionRun,
    originItemId: string,
    handle: SessionRunHandle,
  ): Promise<void> {
    const { adapterId, accountId = null, overrides, taskId, worktreeId } = request
    // Chosen before the request, because the wait for the listing needs the id while the request
    // is still under way.
    const sessionId = request.sessionId ?? crypto.randomUUID()
    const initialPromptId = request.initialPromptId ?? createId()
    // Keeps the arguments as they came in, so a repeated start whose request names no `sessionId`
    // gets a fresh one.
    lastStart.current = {
      originItemId,
      again: () => void startSessionForItem(request, initialPrompt, run, originItemId, handle),
    }
    // True from the outset when the person is not to be led anywhere, which turns `report` into a
    // no-op and leaves `onStarted` uncalled.
    let isReported = !handle.navigates
    // Reached from the listing and from the finished request, whichever is first; the flag keeps
    // `onStarted` to one call.
    const report = () => {
      if (isReported) return
      isReported = true
      run.onStarted({ itemId: taskId ?? originItemId, originItemId, sessionId })
    }
    // Subscribed before the request goes out, so that a listing which arrives during it is not
    // missed.
    const stopWaiting = handle.navigates ? whenSessionListed(queryClient, sessionId, report) : () => {}
    try {
      const started = await agent.startSession({
        ...request,
        sessionId,
        initialPrompt,
        initialPromptId,
        startedFrom: { surface: run.request.surface },
      })
      handle.fired({ adapterId, ...(overrides && { overrides }) })
      report()
      // Sent separately only if the start neither delivered nor retained the prompt. A failure is
      // caught on the spot, since the session has started and must not be reported as a failed
      // start.
      if (initialPrompt && !started.promptDelivered && !started.promptRetained) {
        // The same id: a prompt that did arrive is not sent twice.
        await agent.sendPrompt(sessionId, initialPrompt, [], initialPromptId).catch(tellPromptFailure)
      }
    } catch (err) {
      if (!isQuiet(err))
        reportStartFailure(toStartFailure(err, { adapterId, accountId, taskId, worktreeId }), originItemId)
    } finally {
      stopWaiting()
      handle.settle()
    }
  }

  // A sign-in refusal opens the dialog and shows no toast. Otherwise the toast names task and
  // branch as far as the cache knows them; a task that is not cached leaves the context out.
  function reportStartFailure(failure: ItemStartFailure, originItemId: string): void {
    if (failure.reason === 'auth-required') return setSignIn({ failure, originItemId })
    const { message, taskId, worktreeId } = failure
    const task = cachedTask(queryClient, taskId)
    const branch = task?.worktreeEntries.find((entry) => entry.worktreeId === worktreeId)?.branch
    const context = task && { task: task.name, ...(branch && { branch }) }
    toast.error({
      title: translate('agent.error.startSession'),
      message,
      ...(context && { context }),
    })
  }

  // The last start may belong to another item than the dialog, or there may be none when the
  // failure was reported from outside. In both cases the dialog closes and nothing starts again.
  function onAuthenticated(): void {
    const last = lastStart.current
    setSignIn(null)
    if (last && last.originItemId === signIn?.originItemId) last.again()
  }
  // A plain cache read that neither fetches nor subscribes. It serves the name in the dialog,
  // which falls back to the id.
  const agents = queryClient.getQueryData<readonly AgentListEntry[]>(queryKeys.agentAdapters())
  return {
    startTaskFromItem: (item, run, picked) => begin({ item, run, picked }),
    startSessionForItem,
    reportStartFailure,
    startingItemIds,
    dialog: signIn && (
      <AdapterAuthModal
        open
        adapterId={signIn.failure.adapterId}
        adapterName={agents?.find(({ id }) => id === signIn.failure.adapterId)?.name ?? signIn.failure.adapterId}
        accountId={signIn.failure.accountId}
        attemptScope={signIn.originItemId}
        methods={signIn.failure.authMethods?.length ? signIn.failure.authMethods : undefined}
        onClose={() => setSignIn(null)}
        onAuthenticated={onAuthenticated}
      />
    ),
  }
}

/**
 * Answers undefined so that `prepareLaunch` can return the call itself. The button to the agent
 * settings appears only if the caller gave a way to open them.
 */
function tellNoAgent(
  missing: Exclude<ResolvedActionAgent, { is: 'agent' }>,
  openSettings: ItemActionRun['openAgentSettings'],
): undefined {
  const manage = { label: translate('taskDetail.session.manageAgents'), effect: 'leaves' } as const
  toast.error({
    title:
      missing.is === 'none'
        ? translate('taskDetail.session.noAgents')
        : translate('actions.error.agentUnavailable', { name: missing.name ?? translate('actions.chosenAgent') }),
    ...(openSettings && { actions: [{ ...manage, onClick: openSettings }] }),
  })
}

function tellLaunchFailure(err: unknown, retry: () => void): void {
  const again = { effect: 'in-place' as const, run: retry }
  toast.error({
    title: translate('taskComposer.launchError'),
    cause: err,
    retry: again,
    actions: [{ label: translate('taskComposer.retry'), effect: again.effect, onClick: again.run }],
  })
}

const tellPromptFailure = (err: unknown): void =>
  void toast.error({ title: translate('chat.sendFailed.title'), cause: err })

/**
 * The code `auth_failed` becomes `auth-required`, which is what opens the dialog later.
 * `authMethods` is taken only if it is an array, and an organisation's block goes before the
 * error's own message.
 */
function toStartFailure(
  err: unknown,
  {
    adapterId,
    accountId,
    taskId,
    worktreeId,
  }: Pick<StartSessionRequest, 'adapterId' | 'accountId' | 'taskId' | 'worktreeId'>,
): ItemStartFailure {
  const { authMethods } = errorDataOf(err)
  return {
    reason: errorCodeOf(err) === 'auth_failed' ? 'auth-required' : 'failed',
    adapterId,
    accountId: accountId ?? null,
    authMethods: Array.isArray(authMethods) ? (authMethods as AuthMethodDescriptor[]) : undefined,
    message: orgBlockedTitles(translate, err) ?? textOf(errorMessage(err)),
    taskId: taskId ?? undefined,
    worktreeId,
  }
}
