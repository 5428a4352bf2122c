/*
 * Draws a task's stage as a small icon that takes the colour of the text around it. Both waiting
 * stages use ready-made icons; the others share a 12 by 12 drawing: a dashed ring for exploration,
 * a ring filled by half for development and by three quarters for review, and a full disc with a
 * tick cut out when done. The icon is hidden from screen readers, so the words have to stand
 * beside it.
 */
import { Archive, Pause } from 'lucide-react'
import { useId } from 'react'
import type { TaskStage } from '#common/records/task-stage.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './stages.module.css'

/**
 * In units of the 12 by 12 view box. The stroke lies half outside the radius: 4.75 + 0.75 = 5.5,
 * which leaves 0.5 free on each side. The top of the ring is at 6 - 4.75 = 1.25.
 */
const [centre, radius, strokeWidth] = [6, 4.75, 1.5]
const top = centre - radius

/** From the centre up to the top of the ring, and clockwise to where the work stands. */
const slices = {
  development: `M${centre} ${centre}V${top}A${radius} ${radius} 0 0 1 ${centre} ${centre + radius}Z`,
  review: `M${centre} ${centre}V${top}A${radius} ${radius} 0 1 1 ${centre - radius} ${centre}Z`,
}

interface StageGlyphProps {
  stage: TaskStage
  className?: string
}

/** How far a task is, at a glance. */
export function StageGlyph({ stage, className }: StageGlyphProps) {
  const shared = {
    'aria-hidden': true,
    'data-stage-glyph': stage,
    className: mergeClassNames(styles.glyph, className),
  } as const
  if (stage === 'on-hold') return <Pause {...shared} size={12} />
  if (stage === 'later') return <Archive {...shared} size={12} />
  return (
    <svg {...shared} viewBox="0 0 12 12" width={12} height={12}>
      {stage === 'done' ? <DoneStageMark /> : <StageRing stage={stage} />}
    </svg>
  )
}

function StageRing({ stage }: { stage: 'exploration' | 'development' | 'review' }) {
  // Exploration has no entry in slices, so this check also narrows the stage before the lookup.
  const isBegun = stage !== 'exploration'
  return (
    <>
      <circle
        cx={centre}
        cy={centre}
        r={radius}
        fill="none"
        stroke="currentColor"
        strokeWidth={strokeWidth}
        strokeDasharray={isBegun ? undefined : '2.6 1.85'}
      />
      {isBegun && <path d={slices[stage]} fill="currentColor" />}
    </>
  )
}

function DoneStageMark() {
  // Mask ids count for the whole page, so each mark needs its own. The colons that useId may put
  // in are taken out for the url reference below.
  const maskId = useId().replaceAll(':', '')
  return (
    <>
      <mask id={maskId}>
        <rect width={12} height={12} fill="white" />
        <path
          d="M3.7 6.2 5.3 7.8 8.4 4.5"
          fill="none"
          stroke="black"
          strokeWidth={strokeWidth}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      </mask>
      <circle cx={centre} cy={centre} r={5} fill="currentColor" mask={`url(#${maskId})`} />
    </>
  )
}
