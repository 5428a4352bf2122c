/*
 * Builds the buttons for a session without a running agent. `sessionCardActions` decides which
 * actions apply and in what order; this code gives each its look, its handler and its pending
 * state, then splits them into one primary action and the rest. Handlers that bring the agent back
 * through `withHome` first restore the archived task and then the folder, and stop at the first
 * failure. Actions without a handler are dropped. Dialogs of the hooks used here are returned
 * together, for the caller to place.
 */
import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { Archive, FolderSync, KeyRound, MessageSquarePlus, Play, Settings2, Trash2 } from 'lucide-react'
import { use, type ReactNode } from 'react'
import { customAgentAdapterId } from '#common/agents/custom-agents.ts'
import { parseLaunchFailureRecord } from '#common/records/launch-failure.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { formatOrbiterLaunchFailure } from '#ui/foundation/diagnostics/orbiter-report.ts'
import { PageDirectoryContext } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { useMissingSessionPlace } from '#ui/session/data/missing-place.ts'
import { useUnarchiveTask } from '#ui/work/tasks/tasks.ts'
import { useContinueAsRequest } from '../accounts/continue-as-request.tsx'
import { useAccountRows } from '#ui/work/agents/use-account-data.ts'
import { useArchiveSession, useReconnectSession, useRestartSession } from '../actions/lifecycle.ts'
import { sessionCardActions, type SessionCardAction, type SessionCardFacts } from '../cards/card-facts.ts'
import { useDiscardImport } from '../cards/discard-import.tsx'
import { useSessionDeletion } from '../cards/session-deletion.tsx'
import { SessionPaneContext } from '../session-pane.ts'
import { makeRestartAction, type DormantAction, type DormantBar, type RestartHost } from './dormant-bar.ts'

/**
 * `resume` and `restart` are left out because `makeRestartAction` builds them. The records keyed
 * by this type must cover the remaining ids, so a new card action fails type checking until it has
 * a look and a handler.
 */
type OtherAction = Exclude<SessionCardAction['id'], 'resume' | 'restart'>

/**
 * Takes the place of the `recover` look when recovery means making the folder again, not signing
 * in.
 */
const remakesFolder = { icon: FolderSync, label: 'session.card.action.remakeFolder' } as const

const looks: Record<OtherAction, { icon: IconComponent; label: PlainMessageKey }> = {
  'resume-anyway': { icon: Play, label: 'session.card.action.resumeAnyway' },
  recover: { icon: KeyRound, label: 'agent.error.authenticate' },
  'start-new': { icon: MessageSquarePlus, label: 'session.card.action.startNew' },
  archive: { icon: Archive, label: 'session.card.action.archive' },
  discard: { icon: Trash2, label: 'agent.recovery.discardImport' },
  delete: { icon: Trash2, label: 'session.card.action.delete' },
}

type AgentClient = Pick<BackendClient, 'agent'>
/**
 * Handed to `useReconnectSession` for the `force` mutation, which sends this request where
 * `resume` uses the hook's own.
 */
const resumeAnyway = ({ agent }: AgentClient, id: string) => agent.resumeAnyway(id)

/** Failed starts that may be caused by the command, program or environment in the agent's settings. */
const mendedInSettings = new Set(['binary_missing', 'incompatible_runtime', 'spawn_failed'])

/** Opens the agent's settings after such a failure; undefined in a window without settings. */
function useAgentSettingsAction({ adapterId, lastError }: SessionRecord): DormantAction | undefined {
  const t = useTranslation()
  const pages = use(PageDirectoryContext)
  // With `warn: false` a window without a router gives undefined quietly, and the check below then
  // offers no settings action.
  const router = useRouter({ warn: false }) as AnyRouter | undefined
  if (!router || !pages?.has('settings-agents') || !mendedInSettings.has(lastError?.code ?? '')) return undefined
  const own = customAgentAdapterId('')
  // An adapter id that starts with `own` loses that prefix and is passed as `custom`; another id
  // is passed whole as `agent`.
  const search = adapterId.startsWith(own) ? { custom: adapterId.slice(own.length) } : { agent: adapterId }
  return {
    id: 'agent-settings',
    label: t('session.card.action.agentSettings'),
    pendingLabel: null,
    icon: Settings2,
    variant: 'quiet',
    // The agent's id travels in the search parameters, so the settings page can tell which agent
    // it was opened for.
    run: () => logFailure('opening the settings', toPlace(router, 'settings', { to: '/settings/agents', search })),
    pending: false,
    disabled: false,
  }
}

/** The actions for a session without a running agent. The caller draws `dialog`. */
export function useDormantBar(
  session: SessionRecord,
  facts: SessionCardFacts,
  place: Pick<ReturnType<typeof useMissingSessionPlace>, 'recreate' | 'isPending'>,
  signIn: (() => void) | undefined,
  /** The choice between chat and terminal for the resumed session. */
  strategySwitch: ReactNode = null,
): DormantBar & { dialog: ReactNode } {
  const t = useTranslation()
  const { id: sessionId, lastError, taskId } = session
  const { onNewSessionFromSource, openContinuationDraft } = use(SessionPaneContext)
  // The handler for a new session from a source wins over the continuation draft. If the pane
  // provides neither, `start-new` has no `run` and isn't offered.
  const startNew = onNewSessionFromSource ?? openContinuationDraft
  const rows = useAccountRows(session)
  const continueAs = useContinueAsRequest()
  const restart = useRestartSession()
  const resume = useReconnectSession()
  const force = useReconnectSession(resumeAnyway)
  const archive = useArchiveSession()
  const deletion = useSessionDeletion(session)
  const discard = useDiscardImport(session)
  const restoration = useUnarchiveTask()
  // Reports failure as `false` instead of rejecting, so callers can simply stop. The toast is
  // shown here, and they need no error handling of their own.
  const remakeFolder = async (): Promise<boolean> => {
    try {
      await place.recreate({ restore: true })
      return true
    } catch (error) {
      toast.error({ title: t('agent.error.recreateFolderFailed'), cause: error })
      return false
    }
  }
  /**
   * Restores the session's archived task and missing folder first. An agent that works for an archived task would be in
   * no list.
   */
  const withHome = (goOn: () => void) => async () => {
    // The task comes before the folder, and a failure returns before `goOn`, so no agent starts
    // for a task that is still archived.
    if (facts.taskArchived && taskId) {
      // The mutation has shown a failure.
      const isBack = await restoration.mutateAsync({ taskId }).then(
        () => true,
        () => false,
      )
      if (!isBack) return
    }
    // For example, with `taskArchived` true and both folder facts false, the task is restored and
    // `goOn` runs without touching the folder. If a folder is needed and can't be made, `goOn` is
    // skipped.
    const bringsFolder = facts.restoresArchivedHome || facts.resumesReclaimedHome
    if (!bringsFolder || (await remakeFolder())) goOn()
  }
  const start = (verb: string) => (verb === 'resume' ? resume : restart).mutate({ sessionId })
  // Every action made from this host shares one `isStarting`, which covers the restoring steps as
  // well as the start itself. One start in progress thus shows all of them as pending.
  const restartHost: RestartHost = {
    t,
    // `withHome` only returns a function; the second pair of parentheses runs it. Failures of the
    // restoring steps are handled inside.
    start: (verb) => void withHome(() => start(verb))(),
    isStarting:
      restoration.isPending ||
      place.isPending ||
      restart.isPending ||
      resume.isPending ||
      force.isPending ||
      continueAs.isPending,
    ...(rows && {
      accounts: {
        // Continuing with another account needs the same task and folder, so it goes through
        // `withHome` too.
        pick: (row) => void withHome(() => continueAs.request(session, row))(),
        state: { rows },
      },
    }),
  }

  const agentSettings = useAgentSettingsAction(session)
  const remakes = facts.recoveryAction === 'remake-folder'

  /** The further actions. Those without `run` aren't offered. */
  const others: Record<OtherAction, { run?: (() => void) | undefined; pending?: boolean }> = {
    'resume-anyway': { run: () => void withHome(() => force.mutate({ sessionId }))(), pending: restartHost.isStarting },
    recover: remakes
      ? {
          // The folder is the recovery itself here, so the start follows directly once
          // `remakeFolder` gives true, with the verb from the facts.
          run: () => void remakeFolder().then((isBack) => isBack && start(facts.verb)),
          pending: restartHost.isStarting,
        }
      : { run: signIn },
    'start-new': { run: startNew && (() => startNew(session)) },
    archive: { run: () => archive.mutate({ sessionId }), pending: archive.isPending },
    discard: { run: discard.requestDiscard, pending: discard.isPending },
    delete: { run: deletion.requestDeletion },
  }
  // `flatMap` keeps the order of the card's actions and lets an entry vanish by returning an empty
  // array.
  const actions = sessionCardActions(facts).flatMap(({ id, variant }): DormantAction[] => {
    if (id === 'resume' || id === 'restart') return [makeRestartAction(restartHost, id, variant)]
    // This recovery becomes an ordinary restart with the id `restart`, so `RestingSession`, which
    // looks at the primary action's id, counts it as an agent that comes back.
    if (id === 'recover' && facts.recoveryAction === 'restart')
      return [makeRestartAction(restartHost, 'restart', variant)]
    const { run, pending = false } = others[id]
    const { icon, label } = id === 'recover' && remakes ? remakesFolder : looks[id]
    return run ? [{ id, label: t(label), pendingLabel: null, icon, variant, run, pending, disabled: false }] : []
  })
  // The first action with the primary variant is taken out by identity. From quiet, primary,
  // quiet, the second becomes `primary`, and `secondary` holds the first and third, after the
  // settings action if there is one.
  const primary = actions.find(({ variant }) => variant === 'primary') ?? null
  // Without a parsed launch failure `diagnostics` is null, and the card then draws no copy button.
  const launchFailure = parseLaunchFailureRecord(lastError?.orbiter)
  return {
    primary,
    secondary: [...(agentSettings ? [agentSettings] : []), ...actions.filter((action) => action !== primary)],
    diagnostics: launchFailure ? formatOrbiterLaunchFailure(launchFailure) : null,
    strategySwitch,
    dialog: (
      <>
        {continueAs.dialog}
        {discard.dialog}
        {deletion.dialog}
      </>
    ),
  }
}
