/*
 * Shows a dialog with a row for the selected agent and, below it, the server manager for that
 * selection. `useMcpSelection` holds the selection that both parts use. The prompt's `launch` and
 * `onChanged` are handed on just while the selection is the prompt's own agent and account. For
 * others the manager gets neither, and without a launch `useMcpSwitch` writes to the agent's
 * configuration.
 */
import { useRouter } from '@tanstack/react-router'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ManageMcpServersProps } from './manage-mcp-servers.tsx'
import { McpAgentRow, useMcpSelection } from './mcp-selection.tsx'
import { McpServerManager } from './mcp-server-manager.tsx'

interface McpServersDialogProps extends ManageMcpServersProps {
  /**
   * The dialog is rendered with a fixed `open`, so it goes away once the parent stops rendering it
   * in answer to this call.
   */
  onClose: () => void
}

/** The MCP servers of each agent for a prompt's folder. Only those of the prompt's own agent are switched for it alone. */
export function McpServersDialog({ target, launch, onChanged, onClose }: McpServersDialogProps) {
  const t = useTranslation()
  const router = useRouter()
  const hasSettings = usePages().has('settings-agent-tools')
  const { cwd } = target
  const selection = useMcpSelection(cwd)
  const { accountId, adapter, loading } = selection
  // A missing account counts as null: a target of `one` without an account matches `one` with
  // null, but not `one` with `home`.
  const isOwn = adapter?.id === target.adapterId && accountId === (target.accountId ?? null)
  // The manager's key joins agent, account and folder, so another selection mounts a new manager
  // and drops the listing kept for the former.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent {...(!(isOwn && launch) && { 'aria-describedby': undefined })}>
        <DialogHeader>
          <DialogTitle>{t('mcp.title')}</DialogTitle>
          {isOwn && launch && <DialogDescription>{t('mcp.manager.launchOnly')}</DialogDescription>}
        </DialogHeader>
        <McpAgentRow selection={selection} />
        {adapter ? (
          <McpServerManager
            key={JSON.stringify([adapter.id, accountId, cwd])}
            target={{ adapterId: adapter.id, accountId, cwd }}
            agentName={adapter.name}
            onOpenSettings={
              hasSettings ? () => void toPlace(router, 'settings', { to: '/settings/agent-tools' }) : undefined
            }
            {...(isOwn && { launch, onChanged })}
          />
        ) : loading ? (
          <LoadingStatus label={t('common.loading')} />
        ) : (
          <p role="status">{t('mcp.manager.unavailable')}</p>
        )}
      </DialogContent>
    </Dialog>
  )
}
