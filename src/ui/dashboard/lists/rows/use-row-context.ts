import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import { buildAttentionModel } from '#common/attention/attention-model.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useAiTriggers, useLaunchedTasks } from '#ui/automations/data/triggers.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { terminalsByTask, type TaskTerminals } from './terminal-chips.tsx'

/** What all rows of a list know beside their task. */
export interface RowContext {
  t: Translator
  /** The time from which ages are counted. */
  now: number
  terminals: ReadonlyMap<string, TaskTerminals>
  blockedTerminalTaskIds: ReadonlySet<string>
  /** The automation that has launched a task, by the task's id; null for one that is gone. */
  automations: ReadonlyMap<string, AiTrigger | null>
  /** Titles of tasks that want nothing step back. */
  mutesQuiet: boolean
}

const none: readonly never[] = []

export function useRowContext(): RowContext {
  const { data: terminals = none } = useQuery(terminalsQuery(useBackendClient()))
  const { data: triggers = none } = useAiTriggers()
  const { data: launched = none } = useLaunchedTasks()
  const { value: mutes } = useSettingWithLocal('dashboard.muteQuietTitles')
  const t = useTranslation()
  const now = useNow()
  return useMemo(() => {
    const { blockedTerminals } = buildAttentionModel({ tasks: [], sessions: [], terminals })
    return {
      t,
      now,
      terminals: terminalsByTask(terminals),
      blockedTerminalTaskIds: new Set(blockedTerminals.map(({ taskId }) => taskId)),
      automations: new Map(
        launched.map(({ taskId, triggerId }) => [taskId, triggers.find(({ id }) => id === triggerId) ?? null]),
      ),
      mutesQuiet: mutes !== false,
    }
  }, [t, now, terminals, triggers, launched, mutes])
}
