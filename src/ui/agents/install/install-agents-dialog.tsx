/*
 * Lists the enabled agents that can't be started here, each in a row with its own install, and
 * offers a fresh look at the machine or the way to a custom agent. The list is filtered anew at
 * each render, so a row goes once the query reports its agent as startable. When an install
 * succeeds while the dialog is open, the caller hears the agent's id and the dialog asks to be
 * closed.
 */
import { Plus, RefreshCw } from 'lucide-react'
import { useEffect, useRef } from 'react'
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
import { isStartable, useEnabledAgents } from '../startable-agents.ts'
import { AgentToInstall } from './agent-to-install.tsx'
import { useLookForAgents } from './use-agent-install.ts'
import styles from './install.module.css'

interface InstallAgentsDialogProps {
  onClose: () => void
  /**
   * Called just before `onClose`, and not at all if the dialog has gone by the time the install
   * ends.
   */
  onInstalled: (adapterId: string) => void
  /** Goes on to an agent that Orvane doesn't know. */
  onAddOwn: () => void
}

/** The agents that Orvane knows and this machine lacks. */
export function InstallAgentsDialog({ onClose, onInstalled, onAddOwn }: InstallAgentsDialogProps) {
  const t = useTranslation()
  const { data: agents, error } = useEnabledAgents()
  const look = useLookForAgents()
  // Undefined until the agents have loaded, which is not the same as empty: undefined shows the
  // loading status unless there is an error, while an empty list changes the description to say
  // that none is missing.
  const missing = agents?.filter((agent) => !isStartable(agent))
  // Read when an install ends: a person who has closed the dialog by then may have chosen another agent.
  const isOpen = useRef(false)
  // The ref is set in the effect and not only as its initial value, because React's strict mode
  // runs effect, clean-up and effect again in development. It would otherwise stay false there.
  useEffect(() => {
    isOpen.current = true
    return () => void (isOpen.current = false)
  }, [])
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
                  // Closing the dialog doesn't cancel an install, so this can be called from a row
                  // that is no longer mounted.
                  if (!isOpen.current) return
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
