import { Plus, RefreshCw } from 'lucide-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { isStartable, useEnabledAgents } from '../startable-agents.ts'
import { useAgentInstall, useLookForAgents } from './use-agent-install.ts'
import styles from './install.module.css'

interface InstallAgentsDialogProps {
  onClose: () => void
  onInstalled: (adapterId: string) => void
  /** Goes on to an agent that Orvane doesn't know. */
  onAddOwn: () => void
}

/** The agents that Orvane knows and this machine lacks. */
export function InstallAgentsDialog({ onClose, onInstalled, onAddOwn }: InstallAgentsDialogProps) {
  const t = useTranslation()
  const { data: agents, error } = useEnabledAgents()
  const look = useLookForAgents()
  const missing = agents?.filter((agent) => !isStartable(agent))
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('agentInstall.title')}</DialogTitle>
          <DialogDescription>{t(missing?.length === 0 ? 'agentInstall.none' : 'agentInstall.help')}</DialogDescription>
        </DialogHeader>
        {(error ?? look.error) && <p role="alert">{(error ?? look.error)?.message}</p>}
        {!missing && !error && <LoadingStatus label={t('common.loading')} />}
        {missing && missing.length > 0 && (
          <ul className={styles.list}>
            {missing.map((agent) => (
              <AgentToInstall
                key={agent.id}
                agent={agent}
                onInstalled={(adapterId) => {
                  onInstalled(adapterId)
                  onClose()
                }}
              />
            ))}
          </ul>
        )}
        <DialogFooter>
          <Button onClick={onAddOwn}>
            <Plus aria-hidden />
            {t('agentInstall.add')}
          </Button>
          <Button loading={look.isPending} onClick={() => look.mutate()}>
            <RefreshCw aria-hidden />
            {t('agentInstall.check')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function AgentToInstall({ agent, onInstalled }: { agent: AgentListEntry; onInstalled: (adapterId: string) => void }) {
  const { id, name, needsNode } = agent
  const t = useTranslation()
  const { command, install, isInstalling, problem } = useAgentInstall(agent, onInstalled)
  return (
    <li className={styles.agent}>
      <AgentMark adapterId={id} />
      <div>
        <p>{name}</p>
        {command ? (
          <code>{command}</code>
        ) : (
          <small>{needsNode ? t('agentInstall.needsNode', { name }) : t('agentInstall.manual')}</small>
        )}
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </div>
      {install && (
        <Button size="sm" loading={isInstalling} aria-label={t('agentInstall.actionFor', { name })} onClick={install}>
          {t('agentInstall.action')}
        </Button>
      )}
    </li>
  )
}
