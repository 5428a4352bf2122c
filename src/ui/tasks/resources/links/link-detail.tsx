import { useTaskResources } from '#ui/tasks/data/task-resources.ts'
import { DetailEmptyState, DetailFrame } from '../detail/detail-frame.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'

interface LinkDetailProps {
  taskId: string
  url: string
  titleRow?: DetailTitleRow | undefined
}

export function LinkDetail({ taskId, url, titleRow }: LinkDetailProps) {
  const { data: resources } = useTaskResources(taskId)
  const link = resources?.find((resource) => resource.kind === 'link' && resource.url === url)
  if (link?.kind !== 'link') return <DetailEmptyState />
  return (
    <DetailFrame title={link.label ?? link.title ?? link.url} titleRow={titleRow}>
      {link.url}
    </DetailFrame>
  )
}
