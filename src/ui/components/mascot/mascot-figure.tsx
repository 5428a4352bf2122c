/*
 * Draws the whole mascot as one SVG in a 100 by 100 view box. `MascotDefs` puts the gradients and
 * clips into the figure under ids made of `uid` and a letter, and `MascotFigure` reaches them by
 * the same letter through `url`. Depth comes from paint order alone: the upper half of the ring
 * and the back companion are drawn before the body, the lower half and the front companion after
 * it. Nothing here keeps state; the props set the look, and class names and custom properties hand
 * timing and movement to the style sheet.
 */
import { OrbitFrame } from './orbit-frame.tsx'
import type { PointerFollow } from './pointer-follow.ts'
import type { SeasonKit } from './season/outfit.ts'

/**
 * The offset is a part of the gradient from 0 to 1. The name ends up in a class, so the colour
 * comes from the style sheet.
 */
type Stop = readonly [offset: number, name: string]

/** The paint or clip of a figure: each mascot on a page has its own. */
type Url = (letter: string) => string

/**
 * The offset is the React key, so no list may hold the same offset twice. The name couldn't serve:
 * `shade-clear` stands twice in one list to keep the paint clear up to 0.56.
 */
const stops = (list: readonly Stop[]) =>
  list.map(([offset, name]) => <stop key={offset} offset={offset} className={`orv-stop-${name}`} />)

/**
 * With `userSpaceOnUse` the four numbers are coordinates in the space of the painted element, not
 * parts of its box. A line must therefore be given in the same coordinates as the shape that uses
 * it.
 */
const alongLine = ([x1, y1, x2, y2]: readonly number[]) => ({
  gradientUnits: 'userSpaceOnUse' as const,
  x1,
  y1,
  x2,
  y2,
})

/**
 * Linear gradients. `r` strokes the ring and `s` fills the eye, both drawn around the origin,
 * hence the negative numbers; `p` strokes the rim, which is drawn around 50, 50. A changed letter
 * has to change in the matching `url` call too.
 */
const lines: readonly [letter: string, line: readonly number[], stops: readonly Stop[]][] = [
  [
    'r',
    [-42, -12, 42, 12],
    [
      [0, 'ring-hi'],
      [0.3, 'ring'],
      [1, 'ring-deep'],
    ],
  ],
  [
    'p',
    [30, 26, 70, 76],
    [
      [0, 'ring-hi'],
      [0.34, 'ring'],
      [1, 'ring-deep'],
    ],
  ],
  [
    's',
    [0, -10, 0, 10],
    [
      [0, 'eye'],
      [1, 'ring'],
    ],
  ],
]

/**
 * Radial gradients, measured in parts of the painted shape's box; an empty circle keeps the SVG
 * defaults, centred with a radius of half the box. For `f` on the body, whose box runs from 26 to
 * 74, the centre lies at 26 + 0.36 * 48 = 43.28 across and 26 + 0.3 * 48 = 40.4 down, so the glow
 * sits at the upper left.
 */
const glows: readonly [letter: string, circle: Record<string, number>, stops: readonly Stop[]][] = [
  [
    'q',
    {},
    [
      [0, 'comet'],
      [0.4, 'comet-mid'],
      [1, 'comet-clear'],
    ],
  ],
  [
    'f',
    { cx: 0.36, cy: 0.3, r: 0.9 },
    [
      [0, 'face-glow'],
      [1, 'face'],
    ],
  ],
  [
    'd',
    { cx: 0.3, cy: 0.26, r: 0.98 },
    [
      [0, 'shade-clear'],
      [0.56, 'shade-clear'],
      [1, 'shade'],
    ],
  ],
  [
    'h',
    {},
    [
      [0, 'highlight'],
      [1, 'light-clear'],
    ],
  ],
  [
    'g',
    {},
    [
      [0, 'iris'],
      [1, 'iris-clear'],
    ],
  ],
  [
    'l',
    { cx: 0.34, cy: 0.3, r: 0.8 },
    [
      [0, 'moon-lit'],
      [0.4, 'moon-soft'],
      [0.6, 'light-clear'],
      [1, 'moon-limb'],
    ],
  ],
]

/**
 * Ids count for the whole document, so without `uid` a second mascot would take its paint from the
 * first. Clips `b` and `n` cut the ring into an upper and a lower half in the coordinates of
 * whatever uses them. They overlap between -1 and 0, so that no seam shows at the cut.
 */
const MascotDefs = ({ uid }: { uid: string }) => (
  <defs>
    {lines.map(([letter, line, list]) => (
      <linearGradient key={letter} id={uid + letter} {...alongLine(line)}>
        {stops(list)}
      </linearGradient>
    ))}
    {glows.map(([letter, circle, list]) => (
      <radialGradient key={letter} id={uid + letter} {...circle}>
        {stops(list)}
      </radialGradient>
    ))}
    <clipPath id={`${uid}b`}>
      <rect x="-70" y="-70" width="140" height="70" />
    </clipPath>
    <clipPath id={`${uid}n`}>
      <rect x="-70" y="-1" width="140" height="71" />
    </clipPath>
    <clipPath id={`${uid}c`}>
      <circle cx="50" cy="50" r="24" />
    </clipPath>
    <clipPath id={`${uid}o`}>
      <circle r="24" />
    </clipPath>
  </defs>
)

/**
 * It draws the full ring around the origin each time, so the caller has to place it in an
 * `OrbitFrame` and clip it to the half it wants. The two thin ellipses follow the edges of the
 * band, 1.75 outside its middle line and 1.85 inside it.
 */
const MascotBand = ({ gradient }: { gradient: string }) => (
  <>
    <ellipse rx="42" ry="11.5" className="orv-band" stroke={gradient} />
    <ellipse rx="43.75" ry="13.25" className="orv-band-hi" />
    <ellipse rx="40.15" ry="9.65" className="orv-band-lo" />
  </>
)

/** Two copies follow each other: one passes behind the planet, the other before it. */
const MascotMoon = ({ side, shading }: { side: 'front' | 'back'; shading: string }) => (
  <OrbitFrame>
    <g className={`orv-moon-${side}`}>
      <g className="orv-moon-x">
        <g className="orv-moon-y">
          <g className="orv-moon-size">
            <circle r="3.4" className="orv-moon" />
            <circle r="3.4" fill={shading} />
          </g>
        </g>
      </g>
    </g>
  </OrbitFrame>
)

/**
 * It wears the same `orv-moon-` classes as the moon, and so takes the same way around.
 * `MascotFigure` passes `shading` to either companion; this one has no use for it.
 */
const MascotComet = ({ side }: { side: 'front' | 'back' }) => (
  <OrbitFrame>
    <g className={`orv-moon-${side}`}>
      <g className="orv-moon-x">
        <g className="orv-moon-y">
          <circle r="4.6" className="orv-comet-halo" />
          <circle r="2.4" className="orv-comet-head" />
        </g>
      </g>
    </g>
  </OrbitFrame>
)

/**
 * A star with four points around the origin, each 10 long, so it fits into the iris with its
 * radius of 13.
 */
const eyeStar =
  'M0 -10 C1.2 -3.2 3.2 -1.2 10 0 C3.2 1.2 1.2 3.2 0 10 C-1.2 3.2 -3.2 1.2 -10 0 C-3.2 -1.2 -1.2 -3.2 0 -10Z'
const spark = 'M0 -4 C.5 -1.3 1.3 -.5 4 0 C1.3 .5 .5 1.3 0 4 C-.5 1.3 -1.3 .5 -4 0 C-1.3 -.5 -.5 -1.3 0 -4Z'
/**
 * Six ways out, 60 degrees apart and about 38 units long: 19 and 33 give a length of 38.08. The
 * `--orv-at` values run from 0 to 200 ms in steps of 40.
 */
const sparkWays = [
  [38, 0],
  [19, 33],
  [-19, 33],
  [-38, 0],
  [-19, -33],
  [19, -33],
] as const
const dots = [
  [40, 12],
  [50, 10],
  [60, 12],
] as const
/**
 * Place and font size. The letters get smaller as they rise to the left, and their `--orv-at`
 * values are 0, 700 and 1400 ms. The first number is the key as well, so it must differ in each.
 */
const zs = [
  [22, 26, 9],
  [15, 17, 7.5],
  [9, 9, 6],
] as const

interface MascotFigureProps {
  /**
   * Has to be unique on the page and fit for use within `url(#…)`. The parts of the kit get the
   * same one.
   */
  uid: string
  /** A comet in place of the moon. */
  hasComet: boolean
  /**
   * Null looks straight ahead: shift and tilt fall back to 0.
   */
  follow: PointerFollow | null
  /** What it wears. */
  kit: SeasonKit | null
}

/** Orv: a ringed planet with one eye, and its moon. The style sheet gives it its moods. */
export function MascotFigure({ uid, hasComet, follow, kit }: MascotFigureProps) {
  const url: Url = (letter) => `url(#${uid}${letter})`
  // Moon and comet are different components, so a switch mounts new elements and their CSS
  // animations begin anew.
  const Companion = hasComet ? MascotComet : MascotMoon
  const { x = 0, y = 0, tilt = 0 } = follow ?? {}
  // Used twice, for the iris within the body and for the star above the ring. Both need the same
  // shift, or the eye would come apart. A pixel here is a unit of the view box, so it scales with
  // the figure.
  const eyeTrack = { transform: `translate(${x}px, ${y}px)` }
  // SVG paints in document order, so moving a group changes what covers what. The star comes after
  // the lower half of the ring and is never hidden by it. Sparks, dots and letters stand outside
  // the tilted groups and stay upright when the planet leans.
  return (
    <svg viewBox="0 0 100 100" className="orv-svg">
      <MascotDefs uid={uid} />
      {kit && <kit.SeasonDefs uid={uid} />}
      <g className="orv-droop">
        <g className="orv-lean">
          <g className="orv-tilt" style={{ transform: `rotate(${tilt}deg)` }}>
            <g className="orv-ripples">
              <circle cx="50" cy="50" r="30" className="orv-ripple" />
              <circle cx="50" cy="50" r="30" className="orv-ripple orv-ripple-2" />
            </g>
            <OrbitFrame>
              <g clipPath={url('b')}>
                <MascotBand gradient={url('r')} />
              </g>
            </OrbitFrame>
            {kit && <kit.SeasonScarfLayer clip={url('b')} />}
            <Companion side="back" shading={url('l')} />
            <g className="orv-body">
              <circle cx="50" cy="50" r="24" fill={url('f')} />
              <g clipPath={url('c')}>
                <OrbitFrame>
                  <ellipse cy="8" rx="30" ry="4.4" className="orv-cloud" />
                  <ellipse cy="-8" rx="30" ry="3" className="orv-cloud orv-cloud-2" />
                  <path d="M-42 3.2 A42 11.5 0 0 0 42 3.2" className="orv-ring-shadow" />
                </OrbitFrame>
                <circle cx="50" cy="50" r="24" fill={url('d')} />
                <ellipse cx="41" cy="38.5" rx="9" ry="5.2" transform="rotate(-35 41 38.5)" fill={url('h')} />
              </g>
              <circle cx="50" cy="50" r="24" className="orv-rim" stroke={url('p')} />
              <g transform="translate(50 49.5)">
                <g style={eyeTrack}>
                  <circle r="13" className="orv-iris" fill={url('g')} />
                </g>
              </g>
            </g>
            <OrbitFrame>
              <g clipPath={url('n')}>
                <MascotBand gradient={url('r')} />
              </g>
            </OrbitFrame>
            {kit && <kit.SnowClump uid={uid} />}
            {kit && <kit.SeasonScarfLayer clip={url('n')} />}
            <g transform="translate(50 49.5)">
              <g style={eyeTrack}>
                <g className="orv-eye">
                  <g className="orv-blink">
                    <path d={eyeStar} className="orv-eye-star" fill={url('s')} />
                    <circle cx="-2.6" cy="-2.8" r="1.2" className="orv-eye-glint" />
                  </g>
                </g>
              </g>
            </g>
            <Companion side="front" shading={url('l')} />
          </g>
        </g>
      </g>
      {sparkWays.map(([dx, dy], index) => (
        <g key={`${dx} ${dy}`} transform="translate(50 50)">
          <path
            d={spark}
            className="orv-spark"
            style={
              { '--orv-dx': `${dx}px`, '--orv-dy': `${dy}px`, '--orv-at': `${index * 40}ms` } as React.CSSProperties
            }
          />
        </g>
      ))}
      {dots.map(([cx, cy], index) => (
        <circle
          key={cx}
          cx={cx}
          cy={cy}
          r="2.2"
          className="orv-dot"
          style={{ '--orv-at': `${index * 180}ms` } as React.CSSProperties}
        />
      ))}
      {zs.map(([zx, zy, fontSize], index) => (
        <text
          key={zx}
          x={zx}
          y={zy}
          fontSize={fontSize}
          className="orv-zz"
          style={{ '--orv-at': `${index * 700}ms` } as React.CSSProperties}
        >
          z
        </text>
      ))}
    </svg>
  )
}
