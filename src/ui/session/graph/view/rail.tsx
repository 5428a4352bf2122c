/*
 * Two small summaries beside the graph: the usage of each agent's plan, and a line that counts
 * what the graph leaves out. Both draw only from what they are given or what is already in the
 * query cache, and both return null when they have nothing to say.
 */
import { useQueries } from '@tanstack/react-query'
import { Gauge } from 'lucide-react'
import type { UsageWindow } from '#common/agents/usage.ts'
import { ProgressBar, UsageRing, normalizePercent } from '#ui/components/surfaces/meters.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentUsageQuery } from '#ui/work/usage/use-agent-usage.ts'
import { DetailSection } from './detail-parts.tsx'
import styles from './graph.module.css'
import type { FoldSummary } from './use-agent-graph.ts'

interface UsageRailProps {
  agents: readonly { id: string; name: string }[]
  live: boolean
  compact?: boolean
  now: number
}

/**
 * A window without a reset time always counts. Otherwise it must end after `now`: at the very
 * moment of its reset it is dropped, since its percentage belongs to the past period.
 */
const isCurrent = ({ resetAt }: UsageWindow, now: number) => resetAt === null || resetAt > now

/** Shows the usage of the agents' plans, as far as it is known. It reads none itself. */
export function UsageWindowsRail({ agents, live, compact = false, now }: UsageRailProps) {
  const t = useTranslation()
  const client = useBackendClient()
  // `enabled: false` keeps these observers from fetching, yet they still render again when another
  // reader fills the cache.
  const usages = useQueries({
    queries: agents.map(({ id }) => ({ ...agentUsageQuery(client, id, null), enabled: false })),
  })
  // Results come in the order of the queries, so `index` pairs each agent with its own usage.
  // Unread usage counts as no windows.
  const shown = agents.map((agent, index) => ({
    ...agent,
    windows: (usages[index]?.data?.snapshot?.windows ?? []).filter((window) => isCurrent(window, now)),
  }))
  // While live, the section stays and says that no usage is known.
  if (!live && shown.every(({ windows }) => windows.length === 0)) return null
  return (
    <DetailSection icon={Gauge} title={t('agentGraph.rail.usageWindows')}>
      {shown.map(({ id, name, windows }) => (
        <div key={id}>
          <span className={styles.agent}>
            {!compact && name}
            {windows.length === 0 && <span>{t('agentGraph.rail.noUsage')}</span>}
          </span>
          {windows.map(({ kind, label = kind, usedPct }) => (
            <div key={`${kind} ${label}`} className={styles.usageRow} title={compact ? label : undefined}>
              {compact ? (
                <UsageRing variant="usage" percent={usedPct} />
              ) : (
                <>
                  <span>{label}</span>
                  <ProgressBar label={label} percent={normalizePercent(usedPct)} />
                </>
              )}
              <span>{Math.round(usedPct)}%</span>
            </div>
          ))}
        </div>
      ))}
    </DetailSection>
  )
}

/**
 * Fixes the order of the parts, and each name is both a field of `FoldSummary` and a message key.
 */
const foldTexts = ['clusteredTools', 'filteredSessions', 'untracked', 'idleTasks'] as const

/** Says how much of the graph is folded away. */
export function GraphFoldNotice({ folded }: { folded: FoldSummary }) {
  const t = useTranslation()
  // Counts of zero are left out, so the footer disappears when none is above zero.
  const parts = foldTexts.filter((key) => folded[key] > 0)
  if (parts.length === 0) return null
  return <footer>{parts.map((key) => t(`agentGraph.fold.${key}`, { count: folded[key] })).join(' · ')}</footer>
}
