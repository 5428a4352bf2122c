import { Archive, KeyRound, MessageSquarePlus, Play, Trash2 } from 'lucide-react'
import { use, type ReactNode } from 'react'
import { parseLaunchFailureRecord } from '#common/records/launch-failure.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { formatOrbiterLaunchFailure } from '#ui/foundation/diagnostics/orbiter-report.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnarchiveTask } from '#ui/tasks/data/tasks.ts'
import { useContinueAsRequest } from '../accounts/continue-as-request.tsx'
import { useAccountRows } from '../accounts/use-account-data.ts'
import { useArchiveSession, useReconnectSession, useRestartSession } from '../actions/lifecycle.ts'
import { sessionCardActions, type SessionCardAction, type SessionCardFacts } from '../cards/card-facts.ts'
import { useDiscardImport } from '../cards/discard-import.tsx'
import { useSessionDeletion } from '../cards/session-deletion.tsx'
import { SessionPaneContext } from '../session-pane.ts'
import { makeRestartAction, type DormantAction, type DormantBar, type RestartHost } from './dormant-bar.ts'

type OtherAction = Exclude<SessionCardAction['id'], 'resume' | 'restart'>

const looks: Record<OtherAction, { icon: IconComponent; label: PlainMessageKey }> = {
  'resume-anyway': { icon: Play, label: 'session.card.action.resumeAnyway' },
  recover: { icon: KeyRound, label: 'agent.error.authenticate' },
  'start-new': { icon: MessageSquarePlus, label: 'session.card.action.startNew' },
  archive: { icon: Archive, label: 'session.card.action.archive' },
  discard: { icon: Trash2, label: 'agent.recovery.discardImport' },
  delete: { icon: Trash2, label: 'session.card.action.delete' },
}

type AgentClient = Pick<BackendClient, 'agent'>
const reconnect = ({ agent }: AgentClient, id: string) => agent.reconnectSession(id)
const resumeAnyway = ({ agent }: AgentClient, id: string) => agent.resumeAnyway(id)

/** The ways on for a session without an agent. The caller draws `dialog`. */
export function useDormantBar(
  session: SessionRecord,
  facts: SessionCardFacts,
  /** Puts right what `facts` says is to be recovered. */
  onRecover: (() => void) | undefined,
  /** Chooses how it goes on. */
  strategySwitch: ReactNode = null,
): DormantBar & { dialog: ReactNode } {
  const t = useTranslation()
  const { id: sessionId, lastError, taskId } = session
  const { onNewSessionFromSource, openContinuationDraft } = use(SessionPaneContext)
  const startNew = onNewSessionFromSource ?? openContinuationDraft
  const rows = useAccountRows(session)
  const continueAs = useContinueAsRequest()
  const restart = useRestartSession()
  const resume = useReconnectSession(reconnect)
  const force = useReconnectSession(resumeAnyway)
  const archive = useArchiveSession()
  const deletion = useSessionDeletion(session)
  const discard = useDiscardImport(session)
  const restoration = useUnarchiveTask()
  /** An agent that works for an archived task would be in no list, so the task comes back with it. */
  const withTask = (start: () => void) => () => {
    if (!facts.taskArchived || !taskId) return start()
    // Whoever was refused was told.
    restoration.mutateAsync({ taskId }).then(start, () => {})
  }
  const restartHost: RestartHost = {
    t,
    start: (verb) => withTask(() => (verb === 'resume' ? resume : restart).mutate({ sessionId }))(),
    isStarting:
      restoration.isPending || restart.isPending || resume.isPending || force.isPending || continueAs.isPending,
    ...(rows && {
      accounts: { resumeOn: null, pick: (row) => continueAs.request(session, row), state: { rows } },
    }),
  }

  /** What has no `run` is not offered. */
  const others: Record<OtherAction, { run?: (() => void) | undefined; pending?: boolean }> = {
    'resume-anyway': { run: withTask(() => force.mutate({ sessionId })), pending: restartHost.isStarting },
    recover: { run: onRecover },
    'start-new': { run: startNew && (() => startNew(session)) },
    archive: { run: () => archive.mutate({ sessionId }), pending: archive.isPending },
    discard: { run: discard.requestDiscard, pending: discard.isPending },
    delete: { run: deletion.requestDeletion },
  }
  const actions = sessionCardActions(facts).flatMap(({ id, variant }): DormantAction[] => {
    if (id === 'resume' || id === 'restart') return [makeRestartAction(restartHost, id, variant)]
    const { run, pending = false } = others[id]
    const { icon, label } = looks[id]
    return run ? [{ id, label: t(label), pendingLabel: null, icon, variant, run, pending, disabled: false }] : []
  })
  const primary = actions.find(({ variant }) => variant === 'primary') ?? null
  const launchFailure = parseLaunchFailureRecord(lastError?.orbiter)
  return {
    primary,
    secondary: actions.filter((action) => action !== primary),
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
