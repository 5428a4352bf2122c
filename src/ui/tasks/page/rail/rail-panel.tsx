/*
 * Draws the side column around its children, either in the flow or floating, with a handle for its
 * width. Whether it appears is read from `visibility`, the width from `size`; nothing is stored
 * here.
 */
import { use, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useLayerHandler } from '#ui/components/primitives/layers/use-layer-handler.ts'
import { WidthSeparator } from '#ui/components/resize/width-separator.tsx'
import { KeptViewContext } from '#ui/foundation/kept-view.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { railId, type RailVisibility } from './use-rail-visibility.ts'
import { railWidths, type RailWidth } from './use-rail-width.ts'
import styles from './rail.module.css'

interface RailPanelProps {
  visibility: RailVisibility
  size: RailWidth
  children: ReactNode
}

/** The side column, beside the workspace or over it. Nothing while it is put away. */
export function RailPanel({ visibility, size, children }: RailPanelProps) {
  const t = useTranslation()
  // The two flags give three cases: not away is the docked column, away and floating is the column
  // laid over the workspace, and away without floating draws nothing.
  const { railAway, railFloating, railPeek, dismissSummonedRail } = visibility
  const isShown = usePageValue(use(KeptViewContext).isShown)
  // Has to run before the early return, as hooks must be called in the same order at each render.
  // The handler is null unless the rail floats, so a docked rail isn't dismissed this way.
  useLayerHandler(railFloating ? () => dismissSummonedRail() : null, undefined, { base: true })
  if (railAway && !railFloating) return null
  return (
    <nav
      // The pages of other tasks may be there, too.
      id={isShown ? railId : undefined}
      aria-label={t('taskDetail.rail.label')}
      className={mergeClassNames(styles.rail, railFloating && styles.floating)}
      style={{ width: size.width }}
      {...railPeek.handlers}
    >
      {children}
      <WidthSeparator
        aria-label={t('taskDetail.rail.resize')}
        size={size}
        bounds={railWidths}
        interactive={!railFloating}
        className={styles.handle}
      />
    </nav>
  )
}
