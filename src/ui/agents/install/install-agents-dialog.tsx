import { Plus } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isStartable, useEnabledAgents } from '../startable-agents.ts'
import { MissingAgent } from './missing-agent.tsx'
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
  const missing = agents?.filter((agent) => !isStartable(agent))
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('agentInstall.title')}</DialogTitle>
        </DialogHeader>
        {error && <p role="alert">{error.message}</p>}
        {!missing && !error && <LoadingStatus label={t('common.loading')} />}
        {missing?.length === 0 && <p>{t('agentInstall.none')}</p>}
        {missing && missing.length > 0 && (
          <div className={styles.list}>
            {missing.map((agent) => (
              <MissingAgent
                key={agent.id}
                agent={agent}
                onInstalled={(adapterId) => {
                  onInstalled(adapterId)
                  onClose()
                }}
              />
            ))}
          </div>
        )}
        <DialogFooter>
          <Button onClick={onAddOwn}>
            <Plus aria-hidden />
            {t('agentInstall.add')}
          </Button>
          <Button onClick={onClose}>{t('common.close')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
