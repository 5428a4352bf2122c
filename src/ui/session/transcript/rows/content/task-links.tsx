import { createContext, use, useMemo, type ReactNode } from 'react'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { PreviewHoverCard } from '#ui/session/previews/preview-hover-card.tsx'
import { toShownLink } from '#ui/session/previews/use-held-link.ts'
import { buildIssueLinkMap, type IssueLinkMap } from '#ui/session/terminal/links/issue-links.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'

const TaskLinksContext = createContext<IssueLinkMap>(new Map())

interface TaskLinksScopeProps {
  taskId: string | undefined
  /** The repository of the texts: in another one, the same number is another item. */
  repoId: string | undefined
  children: ReactNode
}

/** Lets texts inside refer to the task's issues and pull requests by a number such as `#42`. */
export function TaskLinksScope({ taskId, repoId, children }: TaskLinksScopeProps) {
  const { data: resources } = useTaskResources(taskId)
  const links = useMemo(() => buildIssueLinkMap(resources, repoId || null), [resources, repoId])
  return <TaskLinksContext value={links}>{children}</TaskLinksContext>
}

/** A number such as `#42`: a link when the surrounding task has that item, else plain text. */
export function IssueNumberReference({ number, children }: { number: string; children: ReactNode }) {
  const resource = use(TaskLinksContext).get(number)
  return resource && safeLink(resource.url) ? (
    <TaskResourceLink resource={resource}>{children}</TaskResourceLink>
  ) : (
    children
  )
}

const TaskResourceLink = ({ resource, children }: { resource: LinkResource; children: ReactNode }) => (
  <PreviewHoverCard link={toShownLink(resource)}>
    <MarkdownLink href={resource.url}>{children}</MarkdownLink>
  </PreviewHoverCard>
)
