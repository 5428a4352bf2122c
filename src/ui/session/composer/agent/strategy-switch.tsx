/*
 * Offers the change between chat and terminal, and asks first when the change would stop running
 * work. `choose` sends the pick through one of two mutations, depending on whether the session is
 * dormant. Work that is found beforehand or reported by the mutation lands in `asked`, which draws
 * the dialog; confirming sends the change again with `stopLiveWork`.
 */
import { useState, type ReactNode } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { SettingsGroup } from '#ui/agents/settings/presets.ts'
import { strategyGroup } from '#ui/agents/settings/strategy-group.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetSessionStrategy, useSwitchSessionStrategy } from '#ui/session/view/actions/continuation.ts'
import { isDormant, liveWorkOf, type LiveWork } from '#ui/session/view/status/session-facts.ts'

/**
 * These are parts of message keys: 'acp' leads to the title `session.strategySwitch.confirm.chat`.
 */
const names = { acp: 'chat', terminal: 'terminal' } as const

/** The choice between chat and terminal, for sessions that can run as both. The caller draws `dialog`. */
export function useStrategySwitch(
  session: SessionRecord,
  agent: Pick<AgentListEntry, 'terminal'> | undefined,
): { group: SettingsGroup | undefined; dialog: ReactNode } {
  const t = useTranslation()
  const { id: sessionId, strategy: current, taskId } = session
  const [asked, ask] = useState<{ strategy: SessionStrategy; work: LiveWork } | null>(null)
  const live = useSwitchSessionStrategy({
    // The mutation can still report work after `choose` has found none, and then the same question
    // is asked.
    onBusy({ strategy }, work) {
      ask({ strategy, work })
      return true
    },
  })
  const resting = useSetSessionStrategy()

  function choose(strategy: SessionStrategy): void {
    if (strategy === current) return
    // A dormant session is changed without a question, before any look at live work.
    if (isDormant(session)) return resting.mutate({ sessionId, strategy })
    const work = liveWorkOf(session)
    if (work) ask({ strategy, work })
    else live.mutate({ sessionId, strategy })
  }
  const close = () => ask(null)
  // While a change is under way, its target is shown as the choice. Going from 'acp' to 'terminal'
  // shows 'terminal' at once, and afterwards the record's own strategy counts again.
  const pending = [live, resting].find(({ isPending }) => isPending)?.variables?.strategy
  return {
    // Only sessions of a task have a place for a terminal.
    group: taskId ? strategyGroup(t, agent, pending ?? current, choose) : undefined,
    dialog: asked && (
      <ConfirmDialog
        open
        destructive
        title={t(`session.strategySwitch.confirm.${names[asked.strategy]}`)}
        description={t(`session.strategySwitch.confirm.${asked.work}`)}
        confirmLabel={t('session.strategySwitch.confirm.action')}
        onConfirm={() => {
          close()
          live.mutate({ sessionId, strategy: asked.strategy, stopLiveWork: true })
        }}
        onClose={close}
      />
    ),
  }
}
