import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { OptionValue } from '#common/agents/selection/config-options.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { buildOptionGroups } from '#ui/agents/settings/option-groups.ts'
import { defaultedSelectionFields } from '#ui/agents/settings/selection.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AccountCapabilities } from '#ui/work/agents/adapter-capabilities.ts'
import { useRestartSession } from '#ui/session/view/actions/lifecycle.ts'
import { useSetSessionConfigOption, useSetSessionMode } from '#ui/session/view/actions/settings.ts'
import { applyPendingOptions } from './apply-pending-options.ts'

type PendingConfig = Readonly<Record<string, OptionValue>>

/**
 * The mode and options of a session. A choice shows at once. When the agent refuses it, the earlier value comes back,
 * and a toast says so.
 */
export function useSessionOptions(
  session: SessionRecord,
  agent: AgentListEntry | undefined,
  cache: AccountCapabilities | undefined,
  runsInTerminal: boolean,
) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { id: sessionId, strategy } = session
  const [pendingMode, setPendingMode] = useState<string | null>(null)
  const [pendingConfig, setPendingConfig] = useState<PendingConfig>({})
  const { mutateAsync: sendMode } = useSetSessionMode()
  const { mutateAsync: sendOption } = useSetSessionConfigOption()
  const { mutate: restart } = useRestartSession()
  const shown = applyPendingOptions(session, { pendingMode, pendingConfig, cache })
  const { availableModes = [], configOptions = [], currentModeId } = shown

  /** Keeps showing a choice until the session's record, which comes with an event, has it too. */
  async function settle(request: Promise<unknown>, forget: () => void): Promise<void> {
    // The action has shown the failure.
    await request.catch(() => {})
    const queryKey = session.archived ? queryKeys.archivedSessions() : queryKeys.agentSessions()
    await queryClient.invalidateQueries({ queryKey })
    forget()
  }
  function chooseMode(modeId: string): void {
    setPendingMode(modeId)
    const sent = sendMode({ sessionId, modeId })
    void settle(sent, () => setPendingMode((now) => (now === modeId ? null : now)))
    // A program in a terminal takes over another mode only with a restart; until then, the picker shows the present
    // one.
    if (runsInTerminal && modeId !== session.currentModeId) void sent.then(offerRestart, () => {})
  }
  const offerRestart = () =>
    toast.info({
      id: `session-mode:${sessionId}`,
      title: t('composer.settings.applyOnRestart'),
      actions: [{ label: t('composer.settings.mcp.restartAction'), onClick: () => restart({ sessionId }) }],
    })
  function chooseOption(configId: string, value: OptionValue): void {
    setPendingConfig((before) => ({ ...before, [configId]: value }))
    void settle(sendOption({ sessionId, configId, value }), () =>
      setPendingConfig((now) => {
        const { [configId]: sent, ...others } = now
        return sent === value ? others : now
      }),
    )
  }

  const defaults = defaultedSelectionFields(
    {
      overrides: session.overrides,
      observed: session.observed,
      ownOptions: session.configOptions,
      external: session.external,
    },
    shown,
    cache,
    // The record of a running agent has its present mode, and not the one with which it was started.
    pendingMode ?? session.currentModeId ?? null,
    pendingConfig,
  )

  return {
    shown,
    ...buildOptionGroups({
      t,
      configOptions,
      availableModes,
      currentModeId: pendingMode ?? currentModeId,
      strategy,
      agent,
      defaults,
      effortByModel: undefined,
      orgModeCap: cache?.orgModeCap,
      onMode: chooseMode,
      onOption: ({ id }, value) => chooseOption(id, value),
    }),
  }
}
