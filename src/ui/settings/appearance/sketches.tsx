/*
 * Draws the small previews for the pictured choices of tab placement, tab look and diff style.
 * They are bare spans and `i` elements without text or state; the stylesheet gives them their
 * form, through class names and data attributes.
 */
import type { diffStyles, tabPlacements, tabStyles } from '#contract/settings/choices.ts'
import styles from './sketches.module.css'

// Each layout in small, of plain boxes in the theme's colours.

export const PlacementSketch = ({ placement }: { placement: (typeof tabPlacements)[number] }) => (
  <span className={styles.sketch}>
    <span className={styles.topBar} />
    <span data-placement={placement} className={styles.tabs}>
      <i />
      <i />
      <i />
    </span>
  </span>
)

export const TabLookSketch = ({ look }: { look: (typeof tabStyles)[number] }) => (
  <span className={styles.sketch}>
    <span className={look === 'folder' ? styles.folders : styles.pills}>
      <i />
      <i />
      <i />
    </span>
  </span>
)

/**
 * Written to `data-line`, so the stylesheet can tell the kinds apart.
 */
type Line = 'removed' | 'added' | 'context'

/**
 * Each number is the width of the line in percent of its panel: `['removed', 75]` becomes a bar
 * with `width: 75%`.
 */
const unifiedLines: readonly [Line, number][] = [
  ['removed', 75],
  ['added', 80],
  ['context', 100],
  ['added', 66],
]
/**
 * One list per panel, the removed line in the first and the added one in the second. Both have
 * three lines, so the panels match row by row.
 */
const splitLines: readonly (readonly [Line, number][])[] = [
  [
    ['removed', 75],
    ['context', 100],
    ['context', 66],
  ],
  [
    ['added', 80],
    ['context', 100],
    ['context', 66],
  ],
]

/**
 * The unified lines are wrapped in an array of one, so the same loops draw one panel or two.
 * Indexes can serve as keys because the lists are constant.
 */
export const DiffSketch = ({ layout }: { layout: (typeof diffStyles)[number] }) => (
  <span className={styles.sketch}>
    <span className={styles.panels}>
      {(layout === 'split' ? splitLines : [unifiedLines]).map((lines, panel) => (
        <span key={panel}>
          {lines.map(([kind, width], line) => (
            <i key={line} data-line={kind} style={{ width: `${width}%` }} />
          ))}
        </span>
      ))}
    </span>
  </span>
)
