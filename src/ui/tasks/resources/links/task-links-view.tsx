/*
 * Lists a task's live links in foldable sections and shows the opened one in place of the list.
 * TaskLinksView holds the opened id; LinksList draws the rows and answers reveal requests from
 * linkReveals. For a reveal it unfolds the section if needed, scrolls to the row and marks the
 * request as seen. These steps can take more than one render, because a folded row has no element
 * to scroll to.
 */
import { ArrowLeft, ChevronRight } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreviewLinkCard } from './preview-link-card.tsx'
import { toShownLink } from '#ui/session/previews/use-held-link.ts'
import { ResourceIcon } from '#ui/work/rows/resource-icons.tsx'
import { linkLabel } from '#ui/work/rows/resource-label.ts'
import { linkStateText } from '#ui/work/rows/resource-rows.tsx'
import { useCollapsedSections } from '#ui/tasks/panes/chips/collapsed-sections.ts'
import { OpenLinkButton } from '#ui/tasks/panes/chips/open-link-button.tsx'
import { relatedSections, type RelatedRow } from '#ui/tasks/panes/chips/related-sections.ts'
import { resourceAddressParts } from '../actions/resource-address.ts'
import { DetailEmptyState } from '../detail/detail-frame.tsx'
import detailStyles from '../detail/detail.module.css'
import { LinkDetail } from './link-detail.tsx'
import { linkReveals, noteRevealSeen } from './link-reveals.ts'
import styles from './links.module.css'

/** One that was archived was put out of sight. */
export const isLiveLink = (resource: TaskResourceRecord): resource is LinkResource =>
  resource.kind === 'link' && resource.bindingState === 'live'

interface TaskLinksViewProps {
  taskId: string
  resources: readonly TaskResourceRecord[]
}

/** All links of a task. Each opens in their place, and leads back to them. */
export function TaskLinksView({ taskId, resources }: TaskLinksViewProps) {
  const t = useTranslation()
  const [openedId, open] = useState<string | null>(null)
  const links = resources.filter(isLiveLink)
  // Looked up anew on each render, among live links only. If the opened link is archived or
  // removed, the list comes back without any reset of the id.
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

/**
 * A row can carry its link directly or inside a resource. Rows with neither give undefined, and
 * the drawing below drops them.
 */
function linkOf(row: RelatedRow): LinkResource | undefined {
  if (row.kind === 'link') return row.link
  return row.kind === 'resource' && row.resource.kind === 'link' ? row.resource : undefined
}

type LinkSection = keyof typeof sectionNames

/**
 * Section kinds are cast to these keys where the headings are drawn, so the compiler won't notice
 * a kind that has no name here.
 */
const sectionNames = {
  pr: 'taskDetail.switcher.prs',
  issue: 'taskDetail.switcher.issues',
  link: 'taskDetail.switcher.links',
} as const

/** A link that somebody was led to comes into view, and stands out for a moment. */
function LinksList({ taskId, links, onOpen }: LinksListProps) {
  const t = useTranslation()
  const reveal = usePageValue(linkReveals).get(taskId)
  // Kept from the first render on purpose: the effect soon marks the reveal as seen, and a value
  // worked out on each render would take the highlight away again at once.
  const [flashing] = useState(() => reveal !== undefined && !reveal.seen)
  const revealed = useRef<HTMLLIElement>(null)
  const { collapsed, toggle } = useCollapsedSections('taskLinks')
  const sections = relatedSections(links, links, [])
  const revealedIn = sections.find(({ rows }) => rows.some((row) => linkOf(row)?.id === reveal?.linkId))?.kind
  // Tells whether the row to reveal sits in a folded section, where it isn't drawn at all.
  const isHidden = revealedIn !== undefined && collapsed.has(revealedIn)
  const show = useEffectEvent(() => {
    // Only an unseen reveal may unfold a section. Once it is seen, the person can fold the section
    // again without this opening it. The comparison with false also rules out having no reveal.
    if (isHidden && reveal?.seen === false) toggle(revealedIn)
    // Does nothing while the section is folded, as the ref is empty then. Unfolding changes
    // isHidden, which runs the effect again with the row in place.
    revealed.current?.scrollIntoView({ block: 'nearest' })
    noteRevealSeen(taskId)
  })
  // isHidden is what brings the second run after unfolding. The other values start it for a new
  // task, another link or a repeated request for the same link, which sets seen back to false.
  useEffect(() => show(), [taskId, reveal?.linkId, reveal?.seen, isHidden])

  // The row's button opens the link inside this view, while the one beside it is for the address
  // itself and is left out when safeLink gives none. Only the revealed row takes the ref.
  function drawRow(link: LinkResource) {
    const isRevealed = link.id === reveal?.linkId
    const address = safeLink(link.url)
    const name = linkLabel(link)
    // A link without a title is named by its address.
    const parts = name === link.url ? [] : (resourceAddressParts(link) ?? [])
    return (
      <li key={link.id} ref={isRevealed ? revealed : undefined} className={styles.row}>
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
            <span className={styles.name}>{name}</span>
            <span className={styles.place}>{parts.map(({ text }) => text).join(' · ')}</span>
            <span className={styles.state}>{linkStateText(t, link)}</span>
          </button>
        </PreviewLinkCard>
        {address && <OpenLinkButton isTabStop url={address} label={t('taskDetail.action.openLink')} />}
      </li>
    )
  }
  return (
    <div className={styles.list}>
      {sections.map(({ kind, rows }) => {
        const isFolded = collapsed.has(kind)
        return (
          <section key={kind} aria-label={t(sectionNames[kind as LinkSection])}>
            {sections.length > 1 && (
              <h3 className={styles.heading}>
                <button type="button" aria-expanded={!isFolded} onClick={() => toggle(kind)}>
                  <ChevronRight aria-hidden className={iconClass('sm')} />
                  {t(sectionNames[kind as LinkSection])}
                  <span className={styles.state}>{rows.length}</span>
                </button>
              </h3>
            )}
            {!isFolded && <ul>{rows.flatMap((row) => linkOf(row) ?? []).map(drawRow)}</ul>}
          </section>
        )
      })}
    </div>
  )
}
