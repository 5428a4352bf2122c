import type { SessionStrategy } from '#common/session/state.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { failureData, isFailure, isQuiet } from '#ui/work/agents/error-kinds.ts'
import { strategySwitchUnavailableText } from '../failures/failure-texts.ts'
import type { LiveWork } from '../status/session-facts.ts'
import { useSessionAction, whatIsSet } from './session-action.ts'
import { beginReplacement, endReplacement } from './terminal-replacement.ts'

/** Actions that change how a session continues: as a chat or in a terminal, and with which account. */

interface OfSession {
  sessionId: string
}

export interface StrategyVariables extends OfSession {
  strategy: SessionStrategy
  /** Stop the agent's work. */
  stopLiveWork?: boolean
}

const unavailableTitles = {
  terminal: 'session.strategySwitchUnavailable.terminal',
  acp: 'session.strategySwitchUnavailable.chat',
} as const

function tellUnavailable(error: Error, strategy: SessionStrategy): boolean {
  if (!isFailure(error, 'switchUnavailable')) return false
  const message = strategySwitchUnavailableText(failureData(error, 'switchUnavailable'), translate) ?? undefined
  toast.error({ title: translate(unavailableTitles[strategy]), message })
  return true
}

/**
 * Called when the agent is at work. It can ask the person whether to stop that; it then answers true, and the failure
 * isn't reported.
 */
type OnBusy<Variables> = (variables: Variables, work: LiveWork) => boolean

export const busyWorkOf = (error: Error): 'input' | 'turn' =>
  failureData(error, 'busy')?.work === 'input' ? 'input' : 'turn'

export const useSwitchSessionStrategy = ({ onBusy }: { onBusy?: OnBusy<StrategyVariables> } = {}) =>
  useSessionAction(
    (agent, { sessionId, strategy, stopLiveWork }: StrategyVariables) =>
      agent.switchSessionStrategy(sessionId, strategy, whatIsSet({ stopLiveWork })),
    {
      succeeded: (_answer, { strategy }) =>
        void toast.info({
          title: translate(
            strategy === 'terminal' ? 'session.strategySwitched.terminal' : 'session.strategySwitched.chat',
          ),
        }),
      handlesFailure(error, variables) {
        if (tellUnavailable(error, variables.strategy)) return true
        const isBusy = isFailure(error, 'busy')
        if (isBusy && !variables.stopLiveWork && onBusy?.(variables, busyWorkOf(error))) return true
        if (isQuiet(error) && !isBusy) return true
        const message = isBusy ? translate('session.action.continueBusy') : error.message
        toast.error({ title: translate('session.strategySwitchFailed'), message })
        return true
      },
    },
  )

/** Sets whether a session is resumed as a chat or in a terminal. */
export const useSetSessionStrategy = () =>
  useSessionAction(
    (agent, { sessionId, strategy }: OfSession & { strategy: SessionStrategy }) =>
      agent.switchSessionStrategy(sessionId, strategy, { start: false }),
    {
      failed: 'session.strategySwitchFailed',
      tellsQuietFailures: true,
      failureMessage: (error) =>
        isFailure(error, 'stillRunning') ? translate('session.strategySwitchStillRunning') : undefined,
      handlesFailure: (error, { strategy }) => tellUnavailable(error, strategy),
      // Events tell of all sessions but the archived ones.
      succeeded: (_answer, _variables, { queryClient }) =>
        queryClient.invalidateQueries({ queryKey: queryKeys.archivedSessions() }),
    },
  )

export interface ContinueAsVariables extends OfSession {
  accountId: string | null
  /** The account's name for the success message. */
  login?: string
  stopLiveWork?: boolean
  resumeWork?: boolean
  trigger?: string
}

export const useContinueSessionAs = ({ onBusy }: { onBusy?: OnBusy<ContinueAsVariables> } = {}) =>
  useSessionAction(
    (agent, { sessionId, accountId, stopLiveWork, resumeWork, trigger }: ContinueAsVariables) =>
      agent.continueSessionAs(sessionId, accountId, whatIsSet({ stopLiveWork, resumeWork, trigger })),
    {
      before: ({ sessionId }, { queryClient }) => beginReplacement(queryClient, sessionId, 'switching'),
      succeeded({ releasedHeldPrompts: count }, { sessionId, login }) {
        endReplacement(sessionId)
        if (login === undefined) return
        const message = count > 0 ? translate('session.continueAs.sendingWaiting', { count }) : undefined
        toast.success({ title: translate('session.continueAs.continued', { login }), message })
      },
      handlesFailure(error, variables) {
        const isBusy = isFailure(error, 'busy')
        // A busy agent was not stopped, so its terminal is shown again without a failure.
        endReplacement(variables.sessionId, { failure: isBusy ? undefined : error })
        if (isBusy && !variables.stopLiveWork && onBusy?.(variables, busyWorkOf(error))) return true
        const message = continueAsFailureText(error)
        if (message !== null) toast.error({ title: translate('session.continueAs.failed'), message })
        return true
      },
    },
  )

/** The message for a failed change of account; null when none is needed. */
export function continueAsFailureText(error: Error): string | null {
  if (isQuiet(error)) return null
  if (isFailure(error, 'busy')) return translate('session.action.continueBusy')
  return isFailure(error, 'accountNotEligible') ? translate('session.continueAs.error.notEligible') : error.message
}
