/*
 * Builds the settings group that switches a session between chat and terminal, and passes the pick
 * to onChoose.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { SettingsGroup } from './presets.ts'

const strategies = ['acp', 'terminal'] as const
/**
 * Used in the message key, so 'acp' is looked up as session.strategySwitch.chat.
 */
const names = { acp: 'chat', terminal: 'terminal' } as const

/** The choice between chat and terminal, for agents that can do both. */
export function strategyGroup(
  t: Translator,
  agent: Pick<AgentListEntry, 'terminal'> | undefined,
  selected: SessionStrategy,
  onChoose: (strategy: SessionStrategy) => void,
): SettingsGroup | undefined {
  // A missing agent, or one without terminal strategies, counts as offering none and gets no
  // group.
  const offered = agent?.terminal?.strategies ?? []
  if (!strategies.every((strategy) => offered.includes(strategy))) return undefined
  return {
    id: 'strategy',
    label: t('session.strategySwitch.label'),
    options: strategies.map((strategy) => ({
      value: strategy,
      name: t(`session.strategySwitch.${names[strategy]}`),
    })),
    selected,
    onSelect(value) {
      // The menu hands over a plain string; finding it in the list gives it the narrower type, and
      // an unknown value is ignored.
      const strategy = strategies.find((each) => each === value)
      if (strategy) onChoose(strategy)
    },
  }
}
