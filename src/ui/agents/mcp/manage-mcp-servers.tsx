import { Settings2 } from 'lucide-react'
import { useState } from 'react'
import type { McpTarget } from '#common/agents/mcp-servers.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import type { McpListOptions } from './mcp-server-list.tsx'
import { pickMcpAgent } from './mcp-selection.tsx'

const McpServersDialog = late(() => import('./mcp-servers-dialog.tsx'), 'McpServersDialog')

export interface ManageMcpServersProps extends Pick<McpListOptions, 'launch' | 'onChanged'> {
  /** The agent, account and folder whose servers are managed. */
  target: McpTarget
}

/** Leads from the settings of a prompt to all that can be done to its agent's servers. */
export function ManageMcpServers(props: ManageMcpServersProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { accountId = null, adapterId } = props.target
  return (
    <>
      <IconButton
        size="sm"
        variant="ghost"
        label={t('mcp.manager.manage')}
        onClick={() => {
          pickMcpAgent(adapterId, accountId)
          setOpen(true)
        }}
      >
        <Settings2 aria-hidden />
      </IconButton>
      {isOpen && <McpServersDialog {...props} onClose={() => setOpen(false)} />}
    </>
  )
}
