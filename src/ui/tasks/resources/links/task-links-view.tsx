import { ArrowLeft } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreviewLinkCard } from '#ui/providers/previews/preview-link-card.tsx'
import { toShownLink } from '#ui/providers/previews/use-held-link.ts'
import { ResourceIcon } from '#ui/tasks/menus/rows/resource-icons.tsx'
import { linkLabel } from '#ui/tasks/menus/rows/resource-label.ts'
import { linkStateText } from '#ui/tasks/menus/rows/resource-rows.tsx'
import { DetailEmptyState } from '../detail/detail-frame.tsx'
import detailStyles from '../detail/detail.module.css'
import { LinkDetail } from './link-detail.tsx'
import { linkReveals, noteRevealSeen } from './link-reveals.ts'
import styles from './links.module.css'

interface TaskLinksViewProps {
  taskId: string
  resources: readonly TaskResourceRecord[]
}

/** All links of a task. Each opens in their place, and leads back to them. */
export function TaskLinksView({ taskId, resources }: TaskLinksViewProps) {
  const t = useTranslation()
  const [openedId, open] = useState<string | null>(null)
  const links = resources.filter((resource): resource is LinkResource => resource.kind === 'link')
  const opened = links.find(({ id }) => id === openedId)
  if (links.length === 0) return <DetailEmptyState />
  if (!opened) return <LinksList taskId={taskId} links={links} onOpen={open} />
  return (
    <LinkDetail
      taskId={taskId}
      url={opened.url}
      titleRow={{
        leading: (
          <IconButton size="xs" label={t('common.back')} onClick={() => open(null)}>
            <ArrowLeft aria-hidden />
          </IconButton>
        ),
      }}
    />
  )
}

interface LinksListProps {
  taskId: string
  links: readonly LinkResource[]
  onOpen: (linkId: string) => void
}

/** A link that somebody was led to comes into view, and stands out for a moment. */
function LinksList({ taskId, links, onOpen }: LinksListProps) {
  const t = useTranslation()
  const reveal = usePageValue(linkReveals).get(taskId)
  const [flashing] = useState(() => reveal !== undefined && !reveal.seen)
  const revealed = useRef<HTMLLIElement>(null)
  useEffect(() => {
    revealed.current?.scrollIntoView({ block: 'nearest' })
    noteRevealSeen(taskId)
  }, [taskId, reveal?.linkId])
  return (
    <ul className={styles.list}>
      {links.map((link) => {
        const isRevealed = link.id === reveal?.linkId
        return (
          <li key={link.id} ref={isRevealed ? revealed : undefined}>
            <PreviewLinkCard
              link={toShownLink(link)}
              taskId={taskId}
              resources={links}
              onOpenInOrvane={() => onOpen(link.id)}
            >
              <button
                type="button"
                className={mergeClassNames(detailStyles.listRow, isRevealed && flashing && styles.flash)}
                onClick={() => onOpen(link.id)}
              >
                <ResourceIcon resource={link} />
                <span className={styles.name}>{linkLabel(link)}</span>
                <span className={styles.state}>{linkStateText(t, link)}</span>
              </button>
            </PreviewLinkCard>
          </li>
        )
      })}
    </ul>
  )
}
