import { useState, type ReactNode } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { SettingsGroup } from '#ui/agents/settings/presets.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetSessionStrategy, useSwitchSessionStrategy } from '#ui/session/view/actions/continuation.ts'
import { isDormant, liveWorkOf, type LiveWork } from '#ui/session/view/status/session-facts.ts'

const strategies = ['acp', 'terminal'] as const
const names = { acp: 'chat', terminal: 'terminal' } as const

/** Whether a session runs as a chat or in a terminal, for sessions that can do both. The caller draws `dialog`. */
export function useStrategySwitch(
  session: SessionRecord,
  agent: Pick<AgentListEntry, 'terminal'> | undefined,
): { group: SettingsGroup | undefined; dialog: ReactNode } {
  const t = useTranslation()
  const { id: sessionId, strategy: current, taskId } = session
  const [asked, ask] = useState<{ strategy: SessionStrategy; work: LiveWork } | null>(null)
  const live = useSwitchSessionStrategy({
    onBusy({ strategy }) {
      ask({ strategy, work: 'turn' })
      return true
    },
  })
  const resting = useSetSessionStrategy()
  const offered = agent?.terminal?.strategies ?? []
  // Only sessions of a task have a place for a terminal.
  if (!strategies.every((strategy) => offered.includes(strategy)) || !taskId) return { group: undefined, dialog: null }

  function choose(value: string): void {
    const strategy = strategies.find((each) => each === value)
    if (!strategy || strategy === current) return
    if (isDormant(session)) return resting.mutate({ sessionId, strategy })
    const work = liveWorkOf(session)
    if (work) ask({ strategy, work })
    else live.mutate({ sessionId, strategy })
  }
  const close = () => ask(null)
  const pending = [live, resting].find(({ isPending }) => isPending)?.variables?.strategy
  return {
    group: {
      id: 'strategy',
      label: t('session.strategySwitch.label'),
      options: strategies.map((strategy) => ({
        value: strategy,
        name: t(`session.strategySwitch.${names[strategy]}`),
      })),
      selected: pending ?? current,
      onSelect: choose,
    },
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
