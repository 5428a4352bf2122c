/*
 * Shows the tools of one server, with a switch beside each when `flip` is given. A cached query
 * supplies the answer, and a retry asks the back end anew and writes its answer into that same
 * cache entry, which renders the list again. An answer that isn't `probed` counts as a failure,
 * even when the request itself succeeded.
 */
import { useQuery } from '@tanstack/react-query'
import type { McpServer, McpServerAddress } from '#common/agents/mcp-servers.ts'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mcpToolsQuery } from './mcp-queries.ts'
import styles from './mcp.module.css'
import { useMcpChange, type McpSwitch } from './use-mcp-changes.ts'

interface McpToolsProps {
  target: McpServerAddress
  server: McpServer
  /** Switches one tool; missing for agents that can only switch a server as a whole. */
  flip: McpSwitch | undefined
  /**
   * When missing, a server that needs a sign-in shows the message without a button.
   */
  onSignIn: (() => void) | undefined
}

/** What a server offers, as it says itself. */
export function McpTools({ target, server, flip, onSignIn }: McpToolsProps) {
  const t = useTranslation()
  // Kept in a variable because the retry below must write under the very key that `useQuery`
  // watches.
  const query = mcpToolsQuery(useBackendClient(), target)
  const { data, error, isPending } = useQuery(query)
  // A retry that is rejected shows a toast and leaves the cached answer as it was, so the failure
  // below comes back.
  const ask = useMcpChange(
    (agent, ref: McpServerAddress) => agent.listMcpTools(ref, true),
    'mcp.manager.toolsFailed',
    (queryClient, _ref, answer) => queryClient.setQueryData(query.queryKey, answer),
  )
  // A retry leaves the query's own state alone, so its progress has to be checked separately.
  if (isPending || ask.isPending) return <LoadingStatus label={t('mcp.manager.toolsLoading')} />
  // Needing a sign-in takes precedence: it hides the error text and the retry button. Otherwise
  // the request's own error is shown before one inside the answer.
  if (!data?.probed) {
    const message = error?.message ?? data?.error
    return (
      <div role="alert" className={styles.failure}>
        <p>{data?.needsAuth ? t('mcp.manager.toolsNeedSignIn') : t('mcp.manager.toolsFailed')}</p>
        {message && !data?.needsAuth && <pre>{message}</pre>}
        {data?.needsAuth && onSignIn && (
          <Button size="xs" onClick={onSignIn}>
            {t('mcp.manager.signIn')}
          </Button>
        )}
        {!data?.needsAuth && (
          <Button size="xs" onClick={() => ask.mutate(target)}>
            {t('agent.retry')}
          </Button>
        )}
      </div>
    )
  }
  // Reached after a successful probe, so an empty list means that the server offers no tools.
  if (data.tools.length === 0) return <p className={styles.quiet}>{t('mcp.manager.noTools')}</p>
  return (
    <ul aria-label={t('mcp.manager.toolsOf', { name: server.name })}>
      {data.tools.map((tool) => (
        <li key={tool.name} className={styles.tool}>
          <span>
            <code className={styles.cut}>{tool.name}</code>
            {tool.description && (
              <TruncationTooltip content={tool.description}>
                <small className={styles.cut}>{tool.description}</small>
              </TruncationTooltip>
            )}
          </span>
          {flip && (
            <Switch
              aria-label={tool.name}
              checked={tool.enabled}
              onCheckedChange={(isOn) => flip(server, tool, isOn)}
            />
          )}
        </li>
      ))}
    </ul>
  )
}
