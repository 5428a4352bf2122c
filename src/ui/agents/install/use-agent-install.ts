import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useInstallAdapter } from '#ui/work/agents/adapter-queries.ts'
import { useInstallFailure } from './program-output.ts'

/** Looks anew which agents are on this machine, for programs that were installed by hand. */
export function useLookForAgents() {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: () => agent.checkAdapters(),
    onSuccess: (agents) => queryClient.setQueryData(queryKeys.agentAdapters(), agents),
  })
}

export interface AgentInstall {
  /** Missing for an agent that Orvane can't install here. */
  install: (() => void) | undefined
  command: string | undefined
  isInstalling: boolean
  cancel: () => void
  /** Why the last install has failed. */
  problem: string | undefined
}

/** Installs an agent's program with the best of its installers. */
export function useAgentInstall(
  { id: adapterId, installers, installing, name }: AgentListEntry,
  onInstalled?: (adapterId: string) => void,
): AgentInstall {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { last, install } = useInstallAdapter(adapterId)
  const failure = useInstallFailure(adapterId)
  const [installer] = installers ?? []
  const hasEndedBadly = last?.status === 'success' && last.data?.exitCode !== 0 && last.data?.stopped !== 'cancelled'
  const hasFailed = last?.status === 'error' || hasEndedBadly || failure !== undefined
  const isInstalling = last?.status === 'pending' || installing === true
  async function run(methodId: string) {
    // `last` has the error. What offered the agent may be gone by now, because the agent is there.
    const result = await install(methodId).catch(() => undefined)
    if (result?.exitCode !== 0) return
    toast.success({ title: t('agentInstall.done', { name }) })
    onInstalled?.(adapterId)
  }
  return {
    command: installer?.command,
    isInstalling,
    cancel: () => logFailure('cancelling the install of an agent', agent.cancelAdapterMutation(adapterId)),
    problem:
      hasFailed && !isInstalling
        ? [t('agentInstall.failed'), last?.error?.message ?? failure].filter(Boolean).join(' ')
        : undefined,
    install: installer && (() => void run(installer.id)),
  }
}
