/*
 * Draws a theme as a miniature window made of coloured bars. The bars name their colours, and the
 * drawing sets one CSS variable per name from the theme, so the same geometry serves every theme.
 * A preview holds one such drawing, or a dark and a light one with a diagonal line between them.
 */
import { memo } from 'react'
import type { ListedTheme } from '#common/themes/files/listed-theme.ts'
import { useBaseSyntax } from '../apply/theme-provider.tsx'
import styles from './theme-preview.module.css'
import { themeThumbnailColors, toColorVariables } from './thumbnail-colors.ts'
import { toPreviewTheme, type PreviewTheme, type TilePreview } from './tile-states.ts'

/**
 * Units of the drawing, and pixels when a preview has a scale: 0.4 makes it 64 pixels wide and,
 * through the aspect ratio, 40 high.
 */
const width = 160
const height = 100

type Bar = readonly [color: string, x: number, y: number, width: number, height: number, radius: number]

/**
 * Painted in order, so the canvas must come first and a plate before the code on it. The left
 * column is 38 wide; the content starts at 46, and its widest bars end at 152, which leaves 8 free
 * on either side. Colour and `y` together form the React key, so no two bars may share both.
 */
const bars: readonly Bar[] = [
  ['canvas', 0, 0, width, height, 0],
  ['raised', 0, 0, 38, height, 0],
  ['mark-active', 7, 11, 18, 3, 1.5],
  ['mark', 7, 23, 24, 3, 1.5],
  ['mark', 7, 32, 17, 3, 1.5],
  ['mark', 7, 41, 21, 3, 1.5],
  ['selected', 46, 8, 106, 9, 2.5],
  ['text', 46, 23, 85, 3, 1.5],
  ['muted', 46, 30, 58, 3, 1.5],
  ['fill', 46, 49, 34, 9, 4.5],
  ['plate', 46, 66, 106, 27, 3],
  ['code-0', 52, 71, 16, 3, 1.5],
  ['code-1', 71, 71, 30, 3, 1.5],
  ['code-3', 104, 71, 18, 3, 1.5],
  ['code-2', 59, 78, 46, 3, 1.5],
  ['code-4', 52, 85, 62, 3, 1.5],
]

/**
 * `memo` compares the listed theme itself, so a new preview object around the same theme doesn't
 * cause a redraw.
 */
const Drawing = memo(function Drawing({ theme }: { theme: ListedTheme }) {
  const colors = themeThumbnailColors(toPreviewTheme(theme), useBaseSyntax(theme.syntaxBase)?.layer)
  const { canvas, raised, selected, text, muted, fill, plate, brand, code } = colors
  // The names must match those in `bars`. The marks have no colours of their own: they borrow the
  // muted one, and the active mark the brand.
  const named = { canvas, raised, selected, text, muted, fill, plate, mark: muted, 'mark-active': brand }
  return (
    <svg viewBox={`0 0 ${width} ${height}`} aria-hidden style={toColorVariables('--thumb-', named, code)}>
      {bars.map(([color, x, y, barWidth, barHeight, radius]) => (
        <rect
          key={`${color} ${y}`}
          x={x}
          y={y}
          width={barWidth}
          height={barHeight}
          rx={radius}
          fill={`var(--thumb-${color})`}
        />
      ))}
    </svg>
  )
})

/** A window in the theme's colours, as wide as the room that it gets. */
export const ThemeThumbnail = ({ theme }: { theme: PreviewTheme }) => <Drawing theme={theme.resolved} />

/** Without a `scale` it takes the whole width. */
export const ThemePreview = ({ preview, scale }: { preview: TilePreview; scale?: number }) => (
  <span className={styles.preview} style={{ aspectRatio: width / height, width: scale && width * scale }}>
    {preview.kind === 'single' && <ThemeThumbnail theme={preview.theme} />}
    {preview.kind === 'split' && (
      <>
        <span className={styles.darkHalf}>
          <ThemeThumbnail theme={preview.dark} />
        </span>
        <span className={styles.lightHalf}>
          <ThemeThumbnail theme={preview.light} />
        </span>
        <svg viewBox={`0 0 ${width} ${height}`} aria-hidden>
          <line x1={width} y1={0} x2={0} y2={height} strokeWidth={1.5} className={styles.diagonal} />
        </svg>
      </>
    )}
  </span>
)
