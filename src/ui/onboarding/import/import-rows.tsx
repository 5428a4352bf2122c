import { CircleSlash } from 'lucide-react'
import { useQuery } from '@tanstack/react-query'
import type { ImportWorkspace, ListedImportChat } from '#common/onboarding/import.ts'
import { baseName } from '#common/text/base-name.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './import.module.css'

export interface ImportWorkspaceGroup {
  repoRoot: string
  /** Told apart from others of that name. */
  repoName: string
  workspaces: ImportWorkspace[]
}

/**
 * Groups the workspaces by repository, in the order in which they come. What the other app has archived is left out.
 */
export function groupImportWorkspaces(workspaces: readonly ImportWorkspace[]): ImportWorkspaceGroup[] {
  const groups = new Map<string, ImportWorkspaceGroup>()
  for (const workspace of workspaces) {
    if (workspace.status === 'archived') continue
    const { repoRoot, repoName } = workspace
    groups.getOrInsertComputed(repoRoot, () => ({ repoRoot, repoName, workspaces: [] })).workspaces.push(workspace)
  }
  const byName = Map.groupBy(groups.values(), ({ repoName }) => repoName)
  return [...groups.values()].map((group) =>
    byName.get(group.repoName)!.length === 1
      ? group
      : { ...group, repoName: `${parentName(group.repoRoot)}/${group.repoName}` },
  )
}

const parentName = (path: string) => baseName(path.replace(/[\\/]+[^\\/]+[\\/]*$/, ''))

export const LetterAvatar = ({ label }: { label: string }) => (
  <span aria-hidden className={styles.avatar}>
    {(/^./u.exec(label)?.[0] ?? '').toUpperCase()}
  </span>
)

export interface ImportAgentEntry {
  /** Null: an agent that Orvane doesn't run. */
  adapterId: string | null
  count: number
  resumable: boolean
}

export function countImportAgents(chats: readonly ListedImportChat[]): ImportAgentEntry[] {
  const byAgent = Map.groupBy(chats, ({ adapterId, resumable }) => `${adapterId}\0${resumable}`)
  return [...byAgent.values()].map((group) => ({
    adapterId: group[0]!.adapterId,
    count: group.length,
    resumable: group[0]!.resumable,
  }))
}

export function ImportAgentCount({ entry: { adapterId, count, resumable } }: { entry: ImportAgentEntry }) {
  const t = useTranslation()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const name = adapterId
    ? (agents?.find(({ id }) => id === adapterId)?.name ?? adapterId)
    : t('importApps.row.otherAgent')
  const text = `${name} ${count}`
  if (resumable) {
    return (
      <Badge variant="info" size="compact">
        {text}
      </Badge>
    )
  }
  return (
    <OptionalTooltip content={t('importApps.row.cantResume')}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to its tooltip by keyboard */}
      <Badge size="compact" tabIndex={0}>
        <CircleSlash aria-hidden className={iconClass('sm')} />
        {text}
      </Badge>
    </OptionalTooltip>
  )
}
