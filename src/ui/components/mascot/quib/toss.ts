import { arcLengthPath, curlTail, outlineStrokes, sampleSpline, type Point } from './geometry.ts'
import { backAt, catchAt, planToss, releaseAt, type MoonState, type Scene } from './fling.ts'
import { createMoonTimeline } from './moon-timeline.ts'
import { buildQuibFigure, draw } from './quib-figure.ts'
import { quibPose, quibPoseWarped, smooth, tossEnvelope } from './quib-pose.ts'
import './quib.css'

/** The toss is drawn around the planet's centre, in units of which a figure is 216 wide. */
const unit = 100 / 216
const [ringX, ringY] = [46 / unit, 13 / unit]
const ringTilt = (-24 * Math.PI) / 180
/** Radians a second, when the moon comes off. */
const whirl = 8
const whole = 2 * Math.PI

const [feet, endsAt] = [{ x: 158, y: 62 }, 5.6]
const shoulder: Point = { x: feet.x - 17, y: feet.y - 26 }

/** Where the moon is at a phase of its animation: from the left end of the ring, by way of its front. */
function onRing(phase: number, outwards = 1): MoonState {
  const orbit = { x: -ringX * outwards * Math.cos(phase), y: ringY * outwards * Math.sin(phase) }
  const [cos, sin] = [Math.cos(ringTilt), Math.sin(ringTilt)]
  return { x: orbit.x * cos - orbit.y * sin, y: orbit.x * sin + orbit.y * cos, orbit }
}

/** In front of the planet, at the side from which it is thrown back. */
const homePhase = 0.8 * Math.PI

const scene: Scene = {
  moon: (time, slide, phi) => onRing(phi + whirl * time, 1 + 0.3 * slide),
  T: -190,
  catchPoint: { x: 128, y: -6 },
  releasePoint: { x: 132, y: -18 },
  waypoint: { x: 196, y: 0 },
  home: onRing(homePhase),
  room: { x: [100, 210], y: [-60, 40] },
}

/** Milliseconds before the toss, in which the moon gets up to speed. */
const leadMs = 650

/**
 * The dizzy planet loses its moon, and Quib throws it back onto its ring. Answers the way to end it early; `onEnd` hears of
 * every end.
 */
export function toss(root: HTMLElement, onEnd: () => void): () => void {
  const svg = root.querySelector('.orv-svg')!
  const timeline = createMoonTimeline(root)
  // It has two ways to do it.
  const variant = Math.random() < 0.5
  const poseAt = variant ? quibPoseWarped : quibPose
  const prefix = `quib${crypto.randomUUID().slice(0, 8)}`
  const stage = draw(svg, 'g', { class: 'quib-stage', transform: `translate(50 50) scale(${unit})` })
  const arm = draw(stage, 'path', { class: 'quib-arm' })
  const quib = buildQuibFigure(stage, draw(stage, 'defs', {}), prefix, 6)
  const moon = draw(stage, 'circle', { class: 'quib-moon', r: 3.4 / unit })

  const plan = planToss(scene)
  const { tr, slide, phi } = plan.fling
  const carry = arcLengthPath(sampleSpline(plan.carry).pts)
  const startPhase = timeline.phase() ?? 0
  const lead = leadMs / 1000
  const ahead = (((phi + whirl * tr - startPhase) % whole) + whole) % whole
  // Too short a way would have to begin backwards.
  const way = ahead < (whirl * lead) / 3 ? ahead + whole : ahead

  function moonAt(time: number): Point {
    if (time < tr) {
      const part = (time - tr + lead) / lead
      // Ends at the place and the speed at which it comes off.
      const phase = startPhase + way * (3 * part ** 2 - 2 * part ** 3) + whirl * lead * (part ** 3 - part ** 2)
      return onRing(phase, 1 + 0.3 * slide * smooth(part, 0, 1))
    }
    if (time < catchAt) return plan.fly(time)
    if (time >= releaseAt) return plan.flyBack(time)
    const held = (time - catchAt) / (releaseAt - catchAt)
    // It waits, draws back slowly, and lets go fast.
    return carry.at(
      carry.tot * (0.28 * smooth(held, 0, 0.3) + 0.4 * smooth(held, 0.35, 0.82) + 0.32 * smooth(held, 0.86, 1.06)),
    )
  }

  function drawArm(time: number, { x, y }: Point): void {
    const isHolding = smooth(time, 0.45, catchAt) * (1 - smooth(time, releaseAt + 0.05, releaseAt + 0.5))
    const rest = { x: shoulder.x - 14, y: shoulder.y + 14 }
    const target = time < catchAt ? plan.carry[0]! : time > releaseAt ? plan.carry.at(-1)! : { x, y }
    const hand = { x: rest.x + (target.x - rest.x) * isHolding, y: rest.y + (target.y - rest.y) * isHolding }
    const { c, v, psi } = tossEnvelope(variant, time)
    const elbow = { x: (shoulder.x + hand.x) / 2 + 7 * c + 14 * v, y: (shoulder.y + hand.y) / 2 + 9 * c }
    const line = curlTail(sampleSpline([shoulder, elbow, hand]).pts, 9 * c, (part) => 0.16 + psi * part, -1)
    const widths = line.map((_, at) => 1.15 - (0.5 * at) / line.length)
    const [, , front = ''] = outlineStrokes(
      line.map((point) => ({ ...point, d: 2 })),
      { ws: widths },
    )!
    arm.setAttribute('d', front)
  }

  let frame = 0
  let start: number | undefined
  root.classList.add('orv-tossing')
  function step(now: number): void {
    start ??= now
    const time = (now - start - leadMs) / 1000 + tr
    if (time >= endsAt) return end()
    const place = moonAt(time)
    moon.setAttribute('transform', `translate(${place.x} ${place.y})`)
    // The ring has its own again.
    if (time >= backAt && moon.isConnected) {
      moon.remove()
      timeline.seek(homePhase)
      root.classList.remove('orv-tossing')
    }
    const { tilt, lean, bob, sx, sy, jx } = poseAt(time)
    const shown = smooth(time, -0.1, 0.35) * (1 - smooth(time, endsAt - 0.5, endsAt))
    quib.g.setAttribute('opacity', String(shown))
    arm.setAttribute('opacity', String(shown))
    quib.g.setAttribute(
      'transform',
      `translate(${feet.x + jx} ${feet.y + bob}) rotate(${lean + tilt / 4}) scale(${sx} ${sy})`,
    )
    drawArm(time, place)
    frame = requestAnimationFrame(step)
  }
  function end(): void {
    cancelAnimationFrame(frame)
    if (!stage.isConnected) return
    stage.remove()
    root.classList.remove('orv-tossing')
    onEnd()
  }
  frame = requestAnimationFrame(step)
  return end
}
