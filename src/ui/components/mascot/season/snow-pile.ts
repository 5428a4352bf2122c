/**
 * Works out the outline of the snow as one closed path: along the outer edge from left to right,
 * then back along the inner one. Bumps thicken the crescent and drips hang from its inner edge.
 * Nothing varies between calls, so the first result is kept.
 */
const bell = (x: number) => Math.exp(-(x ** 2))

/** The bumps of the pile, each with its centre and its width along it, from -1 to 1. */
const bumps = [
  { centre: -0.34, height: 1, width: 0.3 },
  { centre: 0.18, height: 1.3, width: 0.34 },
  { centre: 0.62, height: 0.7, width: 0.2 },
]
const drips = [
  { centre: -0.52, height: 2.2, width: 0.09 },
  { centre: -0.1, height: 3.1, width: 0.08 },
  { centre: 0.4, height: 1.9, width: 0.1 },
]
const [baseRadius, halfAngle, outerThickness, innerThickness] = [24, 0.92, 4.6, 2.2]
const samples = Array.from({ length: 151 }, (_, at) => (2 * at) / 150 - 1)
const sum = (list: typeof bumps, s: number) =>
  list.reduce((total, { centre, height, width }) => total + height * bell((s - centre) / width), 0)

export const pileRadius = baseRadius

let outline: string | undefined

/** A crescent of snow on the planet's top, around its centre. */
export function snowPilePath(): string {
  if (outline) return outline
  const highest = Math.max(...samples.map((s) => sum(bumps, s)))
  const point = (s: number, radius: number) => {
    // An angle of 0 is the top, where `y` is minus the radius.
    const angle = s * halfAngle
    return `${(radius * Math.sin(angle)).toFixed(2)} ${(-radius * Math.cos(angle)).toFixed(2)}`
  }
  const shape = samples.map((s) => {
    // Falls to 0 at both ends, where the edges meet at the planet's radius. A negative base would
    // give NaN with this power, hence the `max`.
    const taper = Math.max(0, Math.cos((Math.PI / 2) * s)) ** 0.8
    const u = Math.min(1, sum(bumps, s) / highest)
    const outer = baseRadius + outerThickness * taper * (0.42 + 0.58 * u)
    const inner =
      baseRadius - innerThickness * taper ** 0.9 * (0.8 + 0.2 * u) - sum(drips, s) * Math.min(1, 1.6 * taper)
    return { outer: point(s, outer), inner: point(s, inner) }
  })
  const there = shape.map(({ outer }) => outer)
  const back = shape.map(({ inner }) => inner).toReversed()
  outline = `M${[...there, ...back].join('L')}Z`
  return outline
}
