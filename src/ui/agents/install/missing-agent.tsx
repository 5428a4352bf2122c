/*
 * Warns that the chosen agent's program is missing and offers two ways on: running an installer
 * from here, or installing by hand and checking again. Both lead to `onInstalled`, the first
 * through `useAgentInstall` and the second when the fresh list marks this agent as installed.
 * Title, buttons and notes follow from whether an install is running, whether there is an
 * installer and what the last look found.
 */
import { Download } from 'lucide-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NodeRequiredNote } from './node-required-note.tsx'
import { useAgentInstall, useLookForAgents } from './use-agent-install.ts'
import styles from './install.module.css'

interface MissingAgentProps {
  agent: AgentListEntry
  /** Hears of the agent once its program is there. */
  onInstalled?: (adapterId: string) => void
}

/** Says that the chosen agent's program isn't on this machine, and how to install it. */
export function MissingAgent({ agent, onInstalled }: MissingAgentProps) {
  const { id: adapterId, name, needsNode } = agent
  const t = useTranslation()
  // `isInstalling` is also true when the list entry itself says `installing`, so the card can show
  // progress and the cancel button for an install that it didn't start.
  const { cancel, command, install, isInstalling, problem } = useAgentInstall(agent, onInstalled)
  const look = useLookForAgents()
  // False before the first look, when `data` is undefined, and also when the answer doesn't list
  // this agent. Only an answer that has this id with `installed` false shows the note that it is
  // still missing.
  const isStillMissing = look.data?.some(({ id, installed }) => id === adapterId && !installed) === true
  return (
    <div role="status">
      <NoticeCard
        tone="warning"
        icon={Download}
        title={t(isInstalling ? 'agentInstall.installing' : 'agentInstall.missing', { name })}
        actions={
          <>
            {install && (
              <Button size="sm" variant="primary" loading={isInstalling} onClick={install}>
                {t('agentInstall.action')}
              </Button>
            )}
            {isInstalling && (
              <Button size="sm" onClick={cancel}>
                {t('common.cancel')}
              </Button>
            )}
            <Button
              size="sm"
              data-check-again
              loading={look.isPending}
              onClick={() =>
                look.mutate(undefined, {
                  // The hook's own `onSuccess` runs before this one, so the cache already holds
                  // the new list when `onInstalled` is called. If the card is unmounted before the
                  // answer comes, TanStack Query skips this callback, but the cache is still
                  // updated.
                  onSuccess: (agents) =>
                    agents.some(({ id, installed }) => id === adapterId && installed) && onInstalled?.(adapterId),
                })
              }
            >
              {t('agentInstall.check')}
            </Button>
          </>
        }
      >
        {command && (
          <div className={styles.command}>
            <code>{command}</code>
            <CopyButton
              text={command}
              size="xs"
              label={t('agentInstall.copy')}
              copiedLabel={t('agentInstall.copied')}
              announcement={t('agentInstall.copied')}
            />
          </div>
        )}
        {!command && (needsNode ? <NodeRequiredNote name={name} /> : <p>{t('agentInstall.manual')}</p>)}
        {problem && <p>{problem}</p>}
        {isStillMissing && !isInstalling && <p>{t('agentInstall.still')}</p>}
        {look.error && <p>{look.error.message}</p>}
      </NoticeCard>
    </div>
  )
}
