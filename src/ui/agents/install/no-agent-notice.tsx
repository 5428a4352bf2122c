/*
 * Shows a warning with one button, which opens the install dialog; from there a person can go on
 * to the form for a custom agent. Closing either dialog, or succeeding in it, leads back to the
 * bare notice.
 */
import { Download } from 'lucide-react'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddAgentDialog } from './add-agent-dialog.tsx'
import { InstallAgentsDialog } from './install-agents-dialog.tsx'

/** Says that this machine has no agent at all, and leads to installing one. */
export function NoAgentNotice() {
  const t = useTranslation()
  // One value for both dialogs, so that they can't be open together and `onAddOwn` swaps them in a
  // single update.
  const [dialog, setDialog] = useState<'install' | 'add' | null>(null)
  const close = () => setDialog(null)
  return (
    <div role="status">
      <NoticeCard
        tone="warning"
        icon={Download}
        title={t('composer.settings.noAgents')}
        actions={
          <Button size="sm" variant="primary" data-opens-choice="" onClick={() => setDialog('install')}>
            {t('agentInstall.action')}
          </Button>
        }
      />
      {dialog === 'install' && (
        <InstallAgentsDialog onClose={close} onInstalled={close} onAddOwn={() => setDialog('add')} />
      )}
      <AddAgentDialog open={dialog === 'add'} onClose={close} onAdded={close} />
    </div>
  )
}
