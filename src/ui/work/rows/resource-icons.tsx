import {
  CircleCheck,
  CircleDot,
  File,
  Folder,
  GitBranch,
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  Globe,
  Link,
  NotebookText,
  PanelsTopLeft,
  type LucideIcon,
} from 'lucide-react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { pullRequestStatus, toldPullRequestStatus, type PullRequestStatus } from '#common/tasks/link-status.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { ResourceTone } from '../menus/resource-row-model.ts'
import styles from './rows.module.css'

/** The icon for each kind of link. */
export const linkIcons = { issue: CircleDot, pr: GitPullRequest, url: Link, artifact: Link } as const

export type ResourceIconKind = Exclude<ResourceTone, 'session' | 'terminal'>

const plainIcons: Record<Exclude<ResourceIconKind, 'pr' | 'issue'>, LucideIcon> = {
  worktree: GitBranch,
  folder: Folder,
  file: File,
  note: NotebookText,
  url: Globe,
  artifact: PanelsTopLeft,
}

const pullRequestIcons: Record<PullRequestStatus, LucideIcon> = {
  open: GitPullRequest,
  draft: GitPullRequestDraft,
  merged: GitMerge,
  closed: GitPullRequestClosed,
}

interface ResourceKindIconProps {
  kind: ResourceIconKind
  /** The state of a pull request or issue, which gives the icon its colour. */
  token?: string | null | undefined
  /** The category of an issue's state, because trackers name their states freely. */
  category?: string | null | undefined
  size?: number
  className?: string
}

/** The icon of a resource's kind. Only pull requests and issues with a state have a colour. */
export function ResourceKindIcon({ kind, token, category, size = 16, className }: ResourceKindIconProps) {
  const { Icon, state } = lookOf(kind, token, category)
  return <Icon aria-hidden size={size} data-state={state} className={mergeClassNames(styles.kindIcon, className)} />
}

function lookOf(kind: ResourceIconKind, token: string | null | undefined, category: string | null | undefined) {
  if ((kind === 'pr' || kind === 'issue') && !token && !category) return { Icon: linkIcons[kind] }
  if (kind === 'pr') {
    const state = pullRequestStatus({ state: token, draft: token === 'draft' })
    return { Icon: pullRequestIcons[state], state }
  }
  if (kind === 'issue') {
    const isDone = category ? category.toUpperCase() === 'DONE' : token === 'closed'
    return isDone ? { Icon: CircleCheck, state: 'done' } : { Icon: CircleDot, state: 'open' }
  }
  return { Icon: plainIcons[kind] }
}

export const toneOfResource = (resource: TaskResourceRecord): ResourceIconKind =>
  resource.kind === 'link' ? resource.linkKind : resource.kind

/** The icon of a task's resource. For a link it also shows the state of its pull request or issue. */
export function ResourceIcon({
  resource,
  ...look
}: { resource: TaskResourceRecord } & Pick<ResourceKindIconProps, 'size' | 'className'>) {
  const kind = toneOfResource(resource)
  if (resource.kind !== 'link') return <ResourceKindIcon kind={kind} {...look} />
  const { draft, merged, providerState, status } = resource
  const token = resource.linkKind === 'pr' ? toldPullRequestStatus({ state: status, draft, merged }) : status
  const category = typeof providerState?.category === 'string' ? providerState.category : undefined
  return <ResourceKindIcon kind={kind} token={token} category={category} {...look} />
}
