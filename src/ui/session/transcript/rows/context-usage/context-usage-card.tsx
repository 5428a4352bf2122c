/*
 * Draws a hover card that tells how full the model's context is, what the session has cost and how
 * its prompt cache stands. The outer component puts these figures into a context, and the content
 * component reads them there, so the anchor and the panel can be placed between them as plain
 * children. The content chooses which sections to draw, and draws no panel when there is nothing
 * to tell. The cache section gets its figures and the time as props, so it can also be drawn
 * outside the card.
 */
import { createContext, use, useMemo, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { HoverCard, HoverCardPanel, type HoverCardProps } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { floatingSurface } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './context-usage-card.module.css'
import { formatEstimatedCost } from './cost.ts'
import { promptCacheExpiryText, type PromptCacheDisplay, type PromptCacheExpiry } from '#ui/work/usage/prompt-cache.ts'

export interface SessionCost {
  amount: number
  /** The ISO 4217 code. */
  currency: string
}

interface ContextUsage {
  usage?: { used: number; size: number; cost?: SessionCost | null } | undefined
  /** The session's cost, for when `usage` has none. */
  cost?: SessionCost | undefined
  promptCache?: PromptCacheDisplay | undefined
  /** The agent is idle: only then can its prompt cache expire. */
  resting: boolean
}

/**
 * Null stands for having no card above, which the content turns into an error.
 */
const ContextUsageContext = createContext<ContextUsage | null>(null)

interface ContextUsageCardProps extends ContextUsage, HoverCardProps {}

/**
 * How full the model's context is, and what the session has cost:
 *
 *   <ContextUsageCard usage={session.usage} resting={…}>
 *     <HoverCardAnchor><Button … /></HoverCardAnchor>
 *     <ContextUsageCardContent />
 *   </ContextUsageCard>
 */
export function ContextUsageCard({ usage, cost, promptCache, resting, ...card }: ContextUsageCardProps) {
  // Keeps the same object while the four values stay the same, so a new render of the parent alone
  // doesn't make the readers of the context render again.
  const value = useMemo(() => ({ usage, cost, promptCache, resting }), [usage, cost, promptCache, resting])
  return (
    <ContextUsageContext value={value}>
      <HoverCard openDelay={120} pinOnClick {...card} />
    </ContextUsageContext>
  )
}

/**
 * Children replace the usual sections, but not the panel around them.
 */
export function ContextUsageCardContent({ className, children }: { className?: string; children?: ReactNode }) {
  const context = use(ContextUsageContext)
  if (!context) throw new Error('ContextUsageCardContent stands in a ContextUsageCard')
  // While resting is false, the cache section gets a copy without the expiry: the shares stay, and
  // the countdown goes.
  const { usage, promptCache, resting } = context
  // The cost within the usage wins, and null or undefined there falls through to the session's
  // own. A cost with an amount of 0 is still an object, so its section is drawn.
  const cost = usage?.cost ?? context.cost
  // Called before the early return, because React needs the same hooks in each render.
  const now = useNow()
  // Holds for custom children, too: without a figure they aren't drawn either.
  if (!usage && !cost && !promptCache) return null
  return (
    <HoverCardPanel
      data-slot="context-content"
      align="start"
      sideOffset={6}
      className={mergeClassNames(floatingSurface, styles.card, className)}
    >
      {children ?? (
        <>
          {usage && <UsageSection {...usage} />}
          {cost && <CostSection cost={cost} />}
          {promptCache && (
            <PromptCacheSection
              display={resting ? promptCache : { ...promptCache, expiry: undefined }}
              now={now}
              divided={usage !== undefined || cost !== undefined}
            />
          )}
        </>
      )}
    </HoverCardPanel>
  )
}

function UsageSection({ used, size }: { used: number; size: number }) {
  const t = useTranslation()
  // Shortens the counts: in English, 12,345 becomes 12.3K.
  const count = new Intl.NumberFormat(t.locale, { notation: 'compact', maximumFractionDigits: 1 })
  // Stays between 0 and 1 for counts that aren't negative: 50,000 of 200,000 gives 0.25, so 25%
  // and a bar of that width, while 250,000 of 200,000 is capped at 100%. A size of 0 gives 0
  // instead of a division by zero.
  const share = size > 0 ? Math.min(1, used / size) : 0
  return (
    <section className={styles.section}>
      <div className={styles.heading}>
        <span>{t('aiElements.context.title')}</span>
        <strong>{new Intl.NumberFormat(t.locale, { style: 'percent' }).format(share)}</strong>
      </div>
      <div className={styles.bar} aria-hidden>
        <div style={{ width: `${share * 100}%` }} />
      </div>
      <span className={styles.quiet}>
        {t('aiElements.context.used', { used: count.format(used), total: count.format(size) })}
      </span>
    </section>
  )
}

function CostSection({ cost: { amount, currency } }: { cost: SessionCost }) {
  const t = useTranslation()
  return (
    <dl className={styles.rows}>
      <ContextCardRow
        label={t('aiElements.context.costLabel')}
        value={formatEstimatedCost(amount, currency, t.locale)}
      />
    </dl>
  )
}

interface ContextCardRowProps {
  label: ReactNode
  value: ReactNode
  toneClass?: string | undefined
}

/**
 * Returns a bare pair of term and value, so the caller has to put it into a dl. A tone that is
 * passed as undefined gives the strong one, as if it were left out.
 */
export const ContextCardRow = ({ label, value, toneClass = styles.strong }: ContextCardRowProps) => (
  <>
    <dt>{label}</dt>
    <dd className={toneClass}>{value}</dd>
  </>
)

/**
 * The Record type asks for an entry for each kind, so a new kind of expiry fails to compile until
 * it has one here.
 */
const expiryTones: Record<PromptCacheExpiry['kind'], string | undefined> = {
  'expires-in': styles.strong,
  'likely-expires-in': styles.warning,
  'may-have-expired': styles.warning,
  expired: styles.quiet,
}

/** The class with the colour for a prompt cache's state. */
export const expiryToneClass = ({ kind }: PromptCacheExpiry): string | undefined => expiryTones[kind]

interface PromptCacheSectionProps {
  display: PromptCacheDisplay
  /**
   * In milliseconds, on the same clock as the expiry's own time.
   */
  now: number
  /** Draw a line above, because something else stands there. */
  divided?: boolean
}

/**
 * Each row stands only if its figure is there. The last prompt's share is compared with undefined,
 * so a share of 0 still gets its row.
 */
export function PromptCacheSection({ display, now, divided = false }: PromptCacheSectionProps) {
  const t = useTranslation()
  const { expiry, lastPromptShare, sessionShare, nextPromptMisses } = display
  return (
    <section className={mergeClassNames(styles.section, divided && styles.divided)}>
      <dl className={styles.rows}>
        {expiry && (
          <ContextCardRow
            label={t('aiElements.context.cache')}
            value={promptCacheExpiryText(expiry, now, t)}
            toneClass={expiryToneClass(expiry)}
          />
        )}
        {lastPromptShare !== undefined && (
          <ContextCardRow
            label={t('aiElements.context.cacheLastPrompt')}
            value={t('aiElements.context.cacheShare', { percent: lastPromptShare })}
          />
        )}
        {sessionShare && (
          <ContextCardRow
            label={t('aiElements.context.cacheSession')}
            value={t(sessionShare.partial ? 'aiElements.context.cacheSharePartial' : 'aiElements.context.cacheShare', {
              percent: sessionShare.share,
            })}
          />
        )}
      </dl>
      {nextPromptMisses && <p className={styles.quiet}>{t('aiElements.context.cacheMissNote')}</p>}
    </section>
  )
}
