/*
 * Defines small SVG icons, most of them through a helper that turns a box size, a line style and a
 * drawing into a component. Colour comes from the surrounding text through `currentColor`. Two
 * check circles are written out by hand instead, because they pass the caller's SVG attributes on.
 */
import type { ComponentProps, ReactNode, SVGAttributes } from 'react'
import { iconClass, type IconSize } from './icon-class.ts'

/** Glyphs of our own; everything else comes from lucide-react. They are never read out. */
export interface GlyphProps {
  size?: IconSize
  className?: string
}

/**
 * Lengths are in units of the box and scale with the icon: a stroke of 1.5 in a box of 12 is 2
 * pixels wide when drawn at 16.
 */
interface GlyphStyle {
  /** The side of the square in which the drawing's coordinates lie. */
  box: number
  /** The width of the lines; a glyph without one is filled. */
  stroke?: number
  /**
   * Left out, line ends are cut flat and corners are pointed, as is usual in SVG. A path can still
   * set its own, which wins over the value inherited from the `svg`.
   */
  round?: 'caps' | 'caps and joins'
}

/**
 * Meant to be called once per icon at module level. Called during a render, it would make a new
 * component type each time, and React would mount the icon anew.
 */
function drawGlyph({ box, stroke, round }: GlyphStyle, drawing: ReactNode) {
  const paint: SVGAttributes<SVGSVGElement> = stroke
    ? { fill: 'none', stroke: 'currentColor', strokeWidth: stroke }
    : { fill: 'currentColor' }
  // Both values round the line ends; the longer one rounds the corners as well.
  if (round) paint.strokeLinecap = 'round'
  if (round === 'caps and joins') paint.strokeLinejoin = 'round'
  // `paint` and `drawing` are made once and shared by each use of the icon, so nothing here may
  // change them.
  return ({ size, className }: GlyphProps) => (
    <svg {...paint} aria-hidden viewBox={`0 0 ${box} ${box}`} className={iconClass(size, className)}>
      {drawing}
    </svg>
  )
}

/**
 * A closed outline in a box of 16, to be filled and not stroked. Both check circles use it, so
 * moving a point changes the two alike.
 */
const tick = 'M4.57 8.49L7.01 10.87L11.44 6.44L10.56 5.56L6.99 9.13L5.43 7.61Z'

/** Takes every attribute of the caller, its name for assistive technology too. */
export const CheckCircleIcon = (props: ComponentProps<'svg'>) => (
  <svg viewBox="0 0 16 16" fill="currentColor" {...props}>
    <path fillRule="evenodd" d="M8 1A7 7 0 1 1 8 15A7 7 0 1 1 8 1ZM8 2A6 6 0 1 0 8 14A6 6 0 1 0 8 2Z" />
    <path d={tick} />
  </svg>
)

/**
 * The tick is part of the same path as the disc. Under the even-odd rule a point inside both is
 * crossed twice and stays empty, so the tick is a hole that shows the background. As a path of its
 * own it would vanish in the disc's colour.
 */
export const CheckCircleFilledIcon = (props: ComponentProps<'svg'>) => (
  <svg viewBox="0 0 16 16" fill="currentColor" {...props}>
    <path fillRule="evenodd" d={`M8 1A7 7 0 1 1 8 15A7 7 0 1 1 8 1Z${tick}`} />
  </svg>
)

/**
 * Spans 3 to 9 across and 4.5 to 7.5 down, so its middle is at 6, 6, the centre of the box.
 */
export const ChevronDownIcon = drawGlyph({ box: 12, stroke: 1.5 }, <path d="M3 4.5L6 7.5L9 4.5" />)

/** @uncalled */
export const BranchIcon = drawGlyph(
  { box: 16, stroke: 1.4 },
  <>
    <circle cx={4} cy={4} r={1.25} />
    <circle cx={4} cy={12} r={1.25} />
    <circle cx={12} cy={6} r={1.25} />
    <path d="M4 5.5V10.5M10.75 6H9.5A2 2 0 0 0 7.5 8V6.5" />
  </>,
)

/** An arrow into the middle of a target: what a branch is merged into. @uncalled */
export const RingDotIcon = drawGlyph(
  { box: 16 },
  <>
    <path d="M5.59 4.55A5.6 5.6 0 1 1 5.59 11.45L6.38 10.83A4.6 4.6 0 1 0 6.38 5.17Z" />
    <path d="M7.66 5.4A3.5 3.5 0 1 1 7.66 10.6L8.26 9.93A2.6 2.6 0 1 0 8.26 6.07Z" />
    <circle cx={10} cy={8} r={1.2} />
    <path d="M.5 3.5C2.2 3.8 3.3 5.6 4.6 7.2V6.2L7.9 8L4.6 9.8V8.8C3.3 10.4 2.2 12.2 .5 12.5V11.5C1.9 11.1 2.6 9.4 3.6 8C2.6 6.6 1.9 4.9 .5 4.5Z" />
  </>,
)

/** @uncalled */
export const FaceIcon = drawGlyph(
  { box: 12, stroke: 1.4 },
  <>
    <circle cx={6} cy={6} r={4} />
    <path d="M4.5 4.9V6.3M7.5 4.9V6.3" />
  </>,
)

/** @uncalled */
export const PlusIcon = drawGlyph({ box: 12, stroke: 1.5, round: 'caps' }, <path d="M6 2V10M2 6H10" />)

/** @uncalled */
export const CloseIcon = drawGlyph({ box: 10, stroke: 1.5 }, <path d="M1.5 1.5L8.5 8.5M8.5 1.5L1.5 8.5" />)

/** @uncalled */
export const SearchIcon = drawGlyph(
  { box: 12, stroke: 1.4 },
  <>
    <circle cx={5} cy={5} r={3} />
    <path d="M7.5 7.5L10 10" strokeLinecap="round" />
  </>,
)

/** @uncalled */
export const WarningIcon = drawGlyph(
  { box: 16, stroke: 1.5, round: 'caps' },
  <path d="M8 2L14 13H2ZM8 7V10M8 11.5V11.51" strokeLinejoin="round" />,
)

/** @uncalled */
export const FolderPlusIcon = drawGlyph(
  { box: 12, stroke: 1.4 },
  <path d="M1.5 10V2.5H4.5L5.75 4H10.5V10ZM6 5.5V9M4.25 7.25H7.75" strokeLinejoin="round" />,
)

/** @uncalled */
export const IndentListIcon = drawGlyph(
  { box: 12, stroke: 1.2, round: 'caps' },
  <path d="M2 2.5H8M3.5 5.5H10M3.5 8.5H10M3.5 3.6V4.4M3.5 6.6V7.4" />,
)

/** @uncalled */
export const FilterIcon = drawGlyph(
  { box: 12, stroke: 1.2, round: 'caps and joins' },
  <path d="M2 2.75H10L7 6.25V9.5L5 8.5V6.25Z" />,
)

/**
 * An open line that is stroked, unlike the filled tick of the check circles, so its weight is set
 * by `stroke`. It spans 2.5 to 9.5 across and 3.5 to 8.5 down, which centres it in the box.
 */
export const CheckIcon = drawGlyph({ box: 12, stroke: 1.6, round: 'caps and joins' }, <path d="M2.5 6L5 8.5L9.5 3.5" />)

/** @uncalled */
export const DocumentStackPlusIcon = ({ size = 16, className }: { size?: number; className?: string }) => (
  <svg aria-hidden viewBox="0 0 16 16" width={size} height={size} fill="currentColor" className={className}>
    <path
      fillRule="evenodd"
      d="M3 1H8.4L12 4.6V12A1 1 0 0 1 11 13H3A1 1 0 0 1 2 12V2A1 1 0 0 1 3 1ZM3 2V12H11V5.5H8.5A1 1 0 0 1 7.5 4.5V2ZM8.5 2.5V4.5H10.5Z"
    />
    <path d="M13 6H14V14A1 1 0 0 1 13 15H5V14H13Z" />
    <path d="M6 5.5H7V7H8.5V8H7V9.5H6V8H4.5V7H6ZM4.5 10.4H8.5V11.2H4.5Z" />
  </svg>
)
