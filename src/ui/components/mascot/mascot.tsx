/*
 * Puts one mascot together and decides which mood it shows. The mood from the props passes through
 * `useDelayedMood`, and an override set by the controller wins over it. The result sets
 * `data-mood`, picks moon or comet and steers the playback rates. When the figure is still,
 * pointer following and playback rates are off and the class `orv-live` is missing.
 */
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { useReducedMotion } from '../primitives/use-reduced-motion.ts'
import { MascotController } from './mascot-controller.ts'
import { MascotFigure } from './mascot-figure.tsx'
import './mascot.css'
import type { MascotMood } from './moods.ts'
import { useMoodPlaybackRates } from './playback-rates.ts'
import { usePointerFollow } from './pointer-follow.ts'
import { useMascotOutfit, type SnowScene } from './season/outfit.ts'
import { useDelayedMood } from './use-delayed-mood.ts'

export interface MascotProps {
  mood: MascotMood
  /** In pixels. */
  size: number
  /** A still figure. */
  reducedMotion?: boolean
  /** The mascot looks where the pointer is. */
  followPointer?: boolean
  /** False where a press belongs to what it stands on. */
  tickle?: boolean
  /** From `chooseSnowScene`. */
  snowScene?: SnowScene
  className?: string | undefined
}

/** Pixels. On a smaller one nobody could tell what it wears. */
const smallestDressed = 64

/** Orv. It says nothing that isn't said in words, too. */
export function Mascot(props: MascotProps) {
  const { mood, size, followPointer = false, tickle = true, snowScene = null, className } = props
  const still = useReducedMotion(props.reducedMotion)
  // The id goes into `url(#…)`, where signs such as colons could do harm: `:r1:` becomes `r1`.
  const uid = useId().replaceAll(/[^\w-]/g, '')
  const root = useRef<HTMLSpanElement>(null)
  const poked = useRef<HTMLSpanElement>(null)
  const [override, setOverride] = useState<MascotMood | null>(null)
  // Made in a state initialiser, so one controller lasts as long as the component. React keeps
  // `setOverride` the same, so handing it over once is enough.
  const [controller] = useState(() => new MascotController(setOverride))
  const asked = useDelayedMood(mood, still)
  const shown = override ?? asked
  const worn = useMascotOutfit()
  // A size of exactly 64 is still dressed.
  const kit = size >= smallestDressed ? worn.kit : null
  // Also the key of `SeasonFlakeBurst`: each press mounts a new one, so the burst starts over.
  const [pokes, setPokes] = useState(0)
  const follow = usePointerFollow(root, followPointer && !still)
  useMoodPlaybackRates(root, shown, !still)
  // The controller gets the mood as asked for, not `shown`, which may already hold its own
  // override. As a layout effect this runs once `poked` is filled and before the browser paints.
  useLayoutEffect(() => {
    controller.show(poked.current, mood, !still)
  }, [controller, mood, still])
  useEffect(() => () => controller.stop(), [controller])
  return (
    <span
      ref={root}
      aria-hidden
      data-mood={shown}
      className={mergeClassNames('orv', !still && 'orv-live', className)}
      style={{ width: size, height: size }}
    >
      {kit && snowScene === 'falling' && <kit.SeasonSkyFlakes size={size} layer="back" />}
      <span ref={poked} className="orv-poke">
        <MascotFigure uid={uid} hasComet={shown === 'loading'} follow={follow} kit={kit} />
      </span>
      {kit && (pokes > 0 || snowScene === 'lying') && <kit.SeasonFlakeBurst key={pokes} uid={uid} still={still} />}
      {kit && snowScene === 'falling' && <kit.SeasonLanders uid={uid} />}
      {kit && snowScene === 'falling' && <kit.SeasonSkyFlakes size={size} layer="front" />}
      {tickle && (
        <span
          className="orv-hit"
          onPointerDown={(event) => {
            // Only the main button counts; touch and pen contact report 0 as well.
            if (event.button !== 0) return
            setPokes(pokes + 1)
            controller.down(event.pointerId, event.currentTarget)
          }}
          onPointerUp={() => controller.up()}
          onPointerCancel={() => controller.up()}
        />
      )}
    </span>
  )
}
