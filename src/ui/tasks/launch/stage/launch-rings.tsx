/*
 * Draws the mascot for a launch in two sizes: large inside three rings, with the children below,
 * and small with a single orbit. Both pass their still flag to the mascot and to a data attribute
 * on the wrapper. Each moon sits exactly on its ring, so the radius and the moon's position have
 * to change together; in the small drawing 74 + 70 gives 144.
 */
import { useState, type ReactNode } from 'react'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import type { MascotMood } from '#ui/components/mascot/moods.ts'
import styles from './launch-stage.module.css'
import { useAnchoredPlacement } from './use-anchored-placement.ts'

interface LaunchRingStageProps {
  failed: boolean
  /** Nothing moves. */
  still: boolean
  children: ReactNode
}

/**
 * The inner ring's centre plus and minus its radius: 240 + 147 = 387 and 240 - 147 = 93.
 */
const moonsAt = [387, 93]

/** The mascot in the middle of three rings, each a layer that moves on its own, and below it what the children tell. */
export function LaunchRingStage({ failed, still, children }: LaunchRingStageProps) {
  // Elements are held in state and not in refs, so their arrival renders again and the placement
  // hook receives them. Both are null on the first render.
  const [rings, setRings] = useState<HTMLElement | null>(null)
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  useAnchoredPlacement(rings, anchor, { centred: true })
  return (
    <div className={styles.ringStage} data-still={still || undefined} data-failed={failed || undefined}>
      <div ref={setRings} aria-hidden className={styles.rings}>
        {[239, 191].map((radius) => (
          <svg key={radius} viewBox="0 0 480 480">
            <circle cx="240" cy="240" r={radius} />
          </svg>
        ))}
        <svg viewBox="0 0 480 480">
          <circle cx="240" cy="240" r="147" />
          {moonsAt.map((x) => (
            <g key={x}>
              <circle cx={x} cy="240" r="8" className={styles.halo} />
              <circle cx={x} cy="240" r="3.5" className={styles.moon} />
            </g>
          ))}
        </svg>
      </div>
      <div ref={setAnchor} className={styles.ringCentre}>
        <Mascot mood={failed ? 'attention' : 'thinking'} size={216} reducedMotion={still} />
      </div>
      {children}
    </div>
  )
}

/** The mascot in its orbit, drawn small for a panel beside something else. */
export const LaunchOrbitMascot = ({ mood, still }: { mood: MascotMood; still: boolean }) => (
  <div className={styles.orbitMascot} data-still={still || undefined}>
    <Mascot mood={mood} size={112} reducedMotion={still} />
    <svg aria-hidden viewBox="0 0 148 148" className={styles.orbit}>
      <g>
        <circle cx="74" cy="74" r="70" />
        <circle cx="144" cy="74" r="3" className={styles.moon} />
      </g>
    </svg>
  </div>
)
