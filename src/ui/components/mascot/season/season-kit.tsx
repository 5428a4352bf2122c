/*
 * Draws the winter parts of a mascot as SVG: a scarf, a pile of snow, and flakes that burst, land
 * or fall. The pile and the small flakes refer by id to what `SeasonDefs` defines, so it has to be
 * in the page with the same `uid`. The flakes of the sky draw their arms themselves and need no
 * `uid`. Numbers that differ from flake to flake are handed on as custom properties.
 */
import type { CSSProperties } from 'react'
import { OrbitFrame } from '../orbit-frame.tsx'
import { pileRadius, snowPilePath } from './snow-pile.ts'
import './season.css'

// The parts of the winter outfit. `uid` is the id prefix of the figure that they join.

type FlakeKind = 'a' | 'b' | 'c'

/** One arm of each, which six make a flake. */
const arms: Record<FlakeKind, string> = {
  a: 'M0 0V-20M0 -9L-5 -14M0 -9L5 -14M0 -15L-3.5 -18.5M0 -15L3.5 -18.5',
  b: 'M0 0V-19M0 -8L-6 -11M0 -8L6 -11M-3 -19H3',
  c: 'M0 0V-20M0 -12L-6 -18M0 -12L6 -18',
}
/**
 * The order counts: the flakes of the sky take their kind by position in this list.
 */
const kinds = Object.keys(arms) as FlakeKind[]
const armAngles = [0, 60, 120, 180, 240, 300]
/**
 * Both the symbol and its users build the id here, so that they can't drift apart. `uid` keeps two
 * mascots on one page from sharing ids.
 */
const flakeId = (uid: string, kind: FlakeKind) => `${uid}flake${kind}`

/**
 * The cast is there because `CSSProperties` doesn't know custom properties. React adds no `px` to
 * them, so callers write the units into the values.
 */
const variables = (values: Record<string, string | number>) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [`--orv-seq-${name}`, value])) as CSSProperties

/**
 * An arm points up from 0 and is turned around 0. The longest reaches 20, which leaves 4 units for
 * the stroke in a view box that goes to 24.
 */
const FlakeArms = ({ kind }: { kind: FlakeKind }) =>
  armAngles.map((angle) => <path key={angle} d={arms[kind]} transform={`rotate(${angle})`} className="orv-seq-arm" />)

export const SeasonDefs = ({ uid }: { uid: string }) => (
  <defs>
    {kinds.map((kind) => (
      <symbol key={kind} id={flakeId(uid, kind)} viewBox="-24 -24 48 48">
        <FlakeArms kind={kind} />
      </symbol>
    ))}
    <clipPath id={`${uid}pileshadow`}>
      <circle r={pileRadius} />
    </clipPath>
  </defs>
)

interface SeasonFlakeProps {
  uid: string
  kind: FlakeKind
  x: number
  y: number
  size: number
}

/**
 * `x` and `y` are the flake's centre, while `use` wants the corner: 12 with a size of 9 begins at
 * 7.5.
 */
const SeasonFlake = ({ uid, kind, x, y, size }: SeasonFlakeProps) => (
  <use href={`#${flakeId(uid, kind)}`} x={x - size / 2} y={y - size / 2} width={size} height={size} />
)

/** One half of the ring, as a scarf. `clip` is that half of the figure. */
export const SeasonScarfLayer = ({ clip }: { clip: string }) => (
  <OrbitFrame>
    <g clipPath={clip} className="orv-scarf">
      <ellipse rx="42" ry="11.5" className="orv-scarf-yarn" />
      <ellipse rx="42" ry="11.5" className="orv-scarf-stripes" />
      <ellipse rx="42" ry="11.15" className="orv-scarf-knit orv-scarf-knit-hi" />
      <ellipse rx="42" ry="11.85" className="orv-scarf-knit orv-scarf-knit-lo" />
      <ellipse rx="44.6" ry="14.1" className="orv-scarf-edge" />
      <ellipse rx="39.4" ry="8.9" className="orv-scarf-edge" />
    </g>
  </OrbitFrame>
)

/** The snow that lies on the planet. */
export function SnowClump({ uid }: { uid: string }) {
  // One shape serves for the shadow and two layers of snow. The clip is in the shadow's own
  // coordinates, so it shifts along with it.
  const d = snowPilePath()
  return (
    <g transform="translate(50 50)" className="orv-seq-clump">
      <path d={d} transform="translate(.3 1.4)" clipPath={`url(#${uid}pileshadow)`} className="orv-snow-contact" />
      <path d={d} className="orv-snow-lo" />
      <path d={d} transform="translate(0 -1.1) scale(.985)" className="orv-snow-mid" />
      <ellipse cx="4" cy="-26.4" rx="6.5" ry="1" className="orv-snow-hi" />
    </g>
  )
}

/**
 * `y` is also the React key, so no two may share it. Each is drawn 3 higher than it says here.
 */
const stillFlakes = [
  { x: 12, y: 22, size: 9, kind: 'a' },
  { x: 84, y: 12, size: 8, kind: 'b' },
  { x: 92, y: 66, size: 6, kind: 'c' },
  { x: 6, y: 70, size: 7, kind: 'b' },
] as const
/**
 * `dx` is also the React key and must differ. All of them start at the same point, 47 21.
 */
const puffs = [
  { dx: -30, dy: -14, size: 7, kind: 'a' },
  { dx: -16, dy: -24, size: 6, kind: 'c' },
  { dx: 2, dy: -28, size: 8, kind: 'b' },
  { dx: 18, dy: -22, size: 6, kind: 'a' },
  { dx: 32, dy: -12, size: 7, kind: 'c' },
] as const

/** Snow that a poke shakes off. Whoever wants no motion sees some flakes that stay. */
export const SeasonFlakeBurst = ({ uid, still }: { uid: string; still: boolean }) => (
  <svg aria-hidden viewBox="0 0 100 100" className="orv-seq-fx orv-seq-flakes">
    {still
      ? stillFlakes.map(({ y, ...flake }) => <SeasonFlake key={y} uid={uid} {...flake} y={y - 3} />)
      : puffs.map(({ dx, dy, ...flake }) => (
          <g key={dx} className="orv-seq-puff" style={variables({ dx: `${dx}px`, dy: `${dy}px` })}>
            <SeasonFlake uid={uid} {...flake} x={47} y={21} />
          </g>
        ))}
  </svg>
)

/**
 * The kind is the React key and the position makes the class name, so a further lander needs
 * another key and a style of its own.
 */
const landers = [
  { size: 6, kind: 'b' },
  { size: 5, kind: 'a' },
  { size: 7, kind: 'c' },
] as const

/** Some of the snow stays on the planet for a while. */
export const SeasonLanders = ({ uid }: { uid: string }) => (
  <svg aria-hidden viewBox="0 0 100 100" className="orv-seq-fx orv-seq-flakes">
    {landers.map((flake, at) => (
      <g key={flake.kind} className={`orv-seq-lander orv-seq-lander-${at}`}>
        <SeasonFlake uid={uid} {...flake} x={0} y={0} />
      </g>
    ))}
  </svg>
)

/**
 * `left` is a percentage and also the React key. Each delay is negative and shorter than its fall
 * time; as an animation delay, that puts a flake partway down at the start.
 */
const skyFlakes = [
  { left: 4, factor: 1, fall: 7.4, delay: -1.2, dx: 9, opacity: 0.8, turn: 90, front: true },
  { left: 17, factor: 0.7, fall: 9.6, delay: -6, dx: -7, opacity: 0.5, turn: -70, front: false },
  { left: 31, factor: 0.85, fall: 8.2, delay: -3.4, dx: 6, opacity: 0.6, turn: 60, front: false },
  { left: 46, factor: 0.6, fall: 10.4, delay: -8.2, dx: -9, opacity: 0.5, turn: 120, front: true },
  { left: 62, factor: 0.9, fall: 7.9, delay: -5.1, dx: 8, opacity: 0.7, turn: -90, front: false },
  { left: 78, factor: 0.75, fall: 9.1, delay: -2.3, dx: -6, opacity: 0.55, turn: 80, front: true },
  { left: 93, factor: 1.05, fall: 7.1, delay: -4.6, dx: -8, opacity: 0.8, turn: -60, front: false },
]
/**
 * The size of a flake at two sizes of the mascot, both in pixels.
 */
const [smallAnchor, largeAnchor] = [
  { mascot: 112, flake: 9 },
  { mascot: 216, flake: 15 },
]
/**
 * The way down is a little longer than the mascot is high: 248 pixels for 216.
 */
const dropFactor = 1.15

interface SeasonSkyFlakesProps {
  /** The mascot's size in pixels. */
  size: number
  layer: 'front' | 'back'
}

/** Snow that falls around the figure. */
export function SeasonSkyFlakes({ size, layer }: SeasonSkyFlakesProps) {
  // From 0 at the small anchor to 1 at the large one, and held there outside them. A mascot of 144
  // gives about 0.31, a base of 10.8, and a flake 8 wide at a factor of 0.7.
  const grown = Math.min(Math.max((size - smallAnchor.mascot) / (largeAnchor.mascot - smallAnchor.mascot), 0), 1)
  const base = smallAnchor.flake + grown * (largeAnchor.flake - smallAnchor.flake)
  return (
    <span
      aria-hidden
      className="orv-seq-sky orv-seq-flakes"
      style={variables({ 'sky-drop': `${Math.round(size * dropFactor)}px` })}
    >
      {skyFlakes.map(({ left, factor, fall, delay, dx, opacity, turn, front }, at) => {
        // Skipped here and not filtered out before, so that `at` still counts through the whole
        // list and a flake's kind doesn't depend on its layer.
        if (front !== (layer === 'front')) return null
        const width = Math.round(base * factor)
        const motion = variables({
          'fall-time': `${fall}s`,
          delay: `${delay}s`,
          dx: `${dx}px`,
          opacity,
          turn: `${turn}deg`,
        })
        return (
          <svg
            key={left}
            viewBox="-24 -24 48 48"
            className="orv-seq-sky-flake"
            style={{ left: `${left}%`, width, height: width, marginLeft: -width / 2, ...motion }}
          >
            <FlakeArms kind={kinds[at % kinds.length] ?? 'a'} />
          </svg>
        )
      })}
    </span>
  )
}
