/*
 * Reads the MCP servers of one target and shows a spinner, a notice, the list, or the notice above
 * the list. The list gets the last listing that came without a `readError`, kept in state, while
 * the notice follows the newest answer. A first read that reports an error thus gives the notice
 * alone, and a later one adds the notice to the list already shown.
 */
import { CircleAlert, Info } from 'lucide-react'
import { Fragment, useState, type ComponentType, type ReactNode } from 'react'
import type { McpListing, McpTarget } from '#common/agents/mcp-servers.ts'
import { HoverCard, HoverCardAnchor, HoverCardPanel } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMcpServers } from './mcp-queries.ts'
import { McpServerList, type McpListOptions } from './mcp-server-list.tsx'
import styles from './mcp.module.css'

export interface McpServerManagerProps extends McpListOptions {
  target: McpTarget
  agentName: string
  /** Wraps the list, the form or whatever else is shown. */
  Section?: ComponentType<{ children: ReactNode }>
}

/** The MCP servers of one agent under one account, with all that can be done to them. */
export function McpServerManager({ target, agentName, Section = Fragment, ...options }: McpServerManagerProps) {
  const t = useTranslation()
  // A missing account is read as null, which is also what `listKeyOf` uses for the cache key when
  // a switch is shown.
  const { data, error, isPending } = useMcpServers({ ...target, accountId: target.accountId ?? null })
  // A later read that fails must not close a form that somebody fills in.
  const [readable, setReadable] = useState<McpListing>()
  // Set while rendering, so React renders again before it goes on to the children; the comparison
  // with `readable` ends this after one round. The kept listing isn't tied to `target`: a parent
  // that changes the target must remount with a new `key`, as `McpServersDialog` does.
  if (data && data.readError === undefined && data !== readable) setReadable(data)
  if (isPending) {
    return (
      <Section>
        <div role="status" className={styles.loading}>
          <Spinner />
          <VisuallyHidden>{t('common.loading')}</VisuallyHidden>
        </div>
      </Section>
    )
  }
  // A request that failed wins over an error inside the listing. With neither and no data, the
  // notice falls back to the unavailable text.
  const readError = error?.message ?? data?.readError
  return (
    <Section>
      {(!data || readError !== undefined) && <McpNotice readError={readError} />}
      {data && readable && <McpServerList target={target} agentName={agentName} listing={readable} {...options} />}
    </Section>
  )
}

function McpNotice({ readError }: { readError: string | undefined }) {
  const t = useTranslation()
  if (readError === undefined) {
    return (
      <p role="status" className={styles.notice}>
        <Info aria-hidden className={iconClass()} />
        {t('mcp.manager.unavailable')}
      </p>
    )
  }
  return (
    <div role="alert" className={mergeClassNames(styles.notice, styles.destructive)}>
      <CircleAlert aria-hidden className={iconClass()} />
      <HoverCard pinOnClick>
        <HoverCardAnchor>
          <button type="button" className={styles.noticeLabel}>
            {t('mcp.manager.readError')}
          </button>
        </HoverCardAnchor>
        <HoverCardPanel className={mergeClassNames(floatingSurface, styles.errorCard)}>{readError}</HoverCardPanel>
      </HoverCard>
    </div>
  )
}
