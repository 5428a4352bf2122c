/*
 * Draws the buttons for the dashboard's automations and insights, for the top bar and the drawer
 * alike. useDashboardSegment works out the icon, label and badge of a page, and
 * DashboardSegmentButton draws them if a flow of the same name exists. A press puts the page's
 * name into seg in the address, and the button whose name matches seg is shown as pressed.
 */
import { useRouter } from '@tanstack/react-router'
import { ChartColumn, Zap } from 'lucide-react'
import { createContext, use } from 'react'
import { ToneDot } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFlows } from '../flows.ts'
import { useDashboardSearchText } from './tab-selection.ts'
import styles from './tabs.module.css'

export type TabStyle = 'folder' | 'plain'
type SegmentPage = 'automations' | 'insights'

/** What the dashboard tells the tab row, by a provider of its own. Without one there is no row. */
export const DashboardTabsContext = createContext<{
  tabStyle: TabStyle
  /** False where the person has the tabs beside the page. */
  inTopBar: boolean
  automationBadges: { needsYou: number; unread: number }
} | null>(null)

const icons = { automations: Zap, insights: ChartColumn }

function useDashboardSegment(page: SegmentPage) {
  const t = useTranslation()
  const badges = use(DashboardTabsContext)?.automationBadges
  // Only automations carry counts; insights, or a missing provider, end up with 0 for both.
  const { needsYou = 0, unread = 0 } = (page === 'automations' && badges) || {}
  const word = t(`dashboard.segment.${page}`)
  const segment = { Icon: icons[page], word, current: useDashboardSearchText('seg') === page }
  // What needs the person outranks what is unread: with needsYou 2 and unread 5, the button shows
  // 2 and no dot. The number itself is hidden from screen readers, because the label already
  // contains it.
  if (needsYou > 0) {
    const attention = (
      <span aria-hidden className={styles.count}>
        {needsYou}
      </span>
    )
    return { ...segment, label: t('dashboard.segment.automationsNeedYou', { count: needsYou }), attention }
  }
  if (unread === 0) return { ...segment, label: word, attention: null }
  const attention = <ToneDot aria-hidden tone="info" size="sm" />
  return { ...segment, label: t('dashboard.segment.automationsUnread'), attention }
}

interface SegmentButtonsProps {
  tabStyle: TabStyle
  /** The buttons stand in a drawer, which closes with a press. */
  onNavigate?: () => void
}

function DashboardSegmentButton({ page, tabStyle, onNavigate }: SegmentButtonsProps & { page: SegmentPage }) {
  const router = useRouter()
  const { Icon, word, label, attention, current } = useDashboardSegment(page)
  if (!useFlows()[page]) return null
  const button = (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant={tabStyle === 'folder' ? 'plain' : 'ghost'}
          size="sm"
          aria-pressed={current}
          aria-label={label}
          className={styles.segment}
          onClick={() => {
            // The address names seg alone, so other search parameters are dropped. The navigation
            // is not awaited, and a drawer closes at once.
            void router.navigate({ href: `/dashboard?seg=${page}` })
            onNavigate?.()
          }}
        >
          <Icon aria-hidden />
          <span data-text={word} className={styles.word}>
            {word}
          </span>{' '}
          {attention}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
  // Only the folder style needs a wrapper to mark the selected tab; undefined leaves the attribute
  // off altogether.
  if (tabStyle !== 'folder') return button
  return (
    <div data-selected={current || undefined} className={styles.folderTab}>
      {button}
    </div>
  )
}

/**
 * A given onNavigate also selects the listed look, as it is passed where the buttons stand in a
 * drawer.
 */
export const DashboardSegmentButtons = (props: SegmentButtonsProps) => (
  <div className={mergeClassNames(styles.segments, props.onNavigate && styles.listed)}>
    <DashboardSegmentButton {...props} page="automations" />
    <DashboardSegmentButton {...props} page="insights" />
    {props.tabStyle === 'folder' && <span className={styles.spacer} />}
  </div>
)
