import { useMutation, useQueryClient } from '@tanstack/react-query'
import { Download } from 'lucide-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useInstallAdapter } from '#ui/session/data/adapter-queries.ts'
import styles from './install.module.css'

interface MissingAgentProps {
  agent: AgentListEntry
  /** Hears of the agent once its program is there. */
  onInstalled?: (adapterId: string) => void
}

/** An agent whose program isn't on this machine, and how it gets there. */
export function MissingAgent({ agent, onInstalled }: MissingAgentProps) {
  const { id: adapterId, installers, name, needsNode } = agent
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const install = useInstallAdapter()
  const look = useMutation({
    mutationFn: () => client.agent.checkAdapters(),
    onSuccess(agents) {
      queryClient.setQueryData(queryKeys.agentAdapters(), agents)
      if (agents.some(({ id, installed }) => id === adapterId && installed)) onInstalled?.(adapterId)
    },
  })
  const [installer] = installers ?? []
  const hasFailed = install.isError || (install.isSuccess && install.data.exitCode !== 0)

  const run = (methodId: string) =>
    install.mutate(
      { adapterId, methodId },
      {
        onSuccess({ exitCode }) {
          if (exitCode !== 0) return
          toast.success({ title: t('agentInstall.done', { name }) })
          onInstalled?.(adapterId)
        },
      },
    )
  return (
    <div role="status">
      <NoticeCard
        tone="warning"
        icon={Download}
        title={t(install.isPending ? 'agentInstall.installing' : 'agentInstall.missing', { name })}
        actions={
          <>
            {installer && (
              <Button size="sm" variant="primary" loading={install.isPending} onClick={() => run(installer.id)}>
                {t('agentInstall.action')}
              </Button>
            )}
            <Button size="sm" data-check-again loading={look.isPending} onClick={() => look.mutate()}>
              {t('agentInstall.check')}
            </Button>
          </>
        }
      >
        {installer ? (
          <div className={styles.command}>
            <code>{installer.command}</code>
            <CopyButton
              text={installer.command}
              size="xs"
              label={t('agentInstall.copy')}
              copiedLabel={t('agentInstall.copied')}
              announcement={t('agentInstall.copied')}
            />
          </div>
        ) : (
          <p>{needsNode ? t('agentInstall.needsNode', { name }) : t('agentInstall.manual')}</p>
        )}
        {hasFailed && <p>{t('agentInstall.failed')}</p>}
        {install.error && <p>{install.error.message}</p>}
        {look.isSuccess && !install.isPending && <p>{t('agentInstall.still')}</p>}
        {look.error && <p>{look.error.message}</p>}
      </NoticeCard>
    </div>
  )
}
