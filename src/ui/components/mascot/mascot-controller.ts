import type { MascotMood } from './moods.ts'
import { burstLoops } from './playback-rates.ts'
import { Tickler, type MascotReaction, type Tickle } from './tickler.ts'

type Steps = Keyframe[]
interface Move {
  steps: Steps
  ms: number
}

const turn = (...degrees: number[]): Steps => degrees.map((angle) => ({ transform: `rotate(${angle}deg)` }))
const size = (...scales: (readonly [x: number, y: number])[]): Steps =>
  scales.map(([x, y]) => ({ transform: `scale(${x}, ${y})` }))

const rest = [1, 1] as const
const moves: Record<Exclude<MascotReaction, 'ignore'> | 'wobble' | Tickle, Move> = {
  press: { steps: size(rest, [1.06, 0.9]), ms: 120 },
  giggle: { steps: turn(0, -6, 6, -5, 5, -2, 0), ms: 620 },
  excite: {
    steps: ['0, 0', '0, -14px', '0, 0', '0, -8px', '0, 0'].map((at) => ({ transform: `translate(${at})` })),
    ms: 760,
  },
  cheer: { steps: [...size(rest, [1.12, 1.12], [0.97, 0.97], rest)], ms: 520 },
  dizzy: { steps: turn(0, 24, -22, 18, -14, 9, -5, 0), ms: 2350 },
  wobble: { steps: turn(0, 3, -3, 2, 0), ms: 900 },
  tiny: { steps: size(rest, [0.97, 0.97], rest), ms: 260 },
  glance: { steps: turn(0, 4, 4, 0), ms: 700 },
  startle: { steps: size(rest, [0.92, 1.14], [1.04, 0.96], rest), ms: 520 },
  boop: { steps: size(rest, [0.95, 0.95], rest), ms: 300 },
  squeeze: { steps: size(rest, [0.9, 1.06], rest), ms: 420 },
  wiggle: { steps: turn(0, -4, 4, -4, 0), ms: 480 },
  hop: { steps: [{ transform: 'none' }, { transform: 'translateY(-10px)' }, { transform: 'none' }], ms: 420 },
  roll: { steps: turn(0, 360), ms: 900 },
}

const smallestForQuib = 88
const settleMs = 1600
/** Where the Zs of a startled sleeper go, in units of the drawing. */
const scatter = [
  [-14, -4],
  [-6, -14],
  [6, -12],
] as const

/** Answers a press on a mascot. One for each that is shown. */
export class MascotController {
  readonly #tickler = new Tickler()
  readonly #onOverride: (mood: MascotMood | null) => void
  #held: Animation | undefined
  #running: Animation | undefined
  /** What was asked of it in the middle of a roll. */
  #landing: MascotReaction | undefined
  #isRolling = false
  #settling: ReturnType<typeof setTimeout> | undefined
  #startles = 0
  #mood: MascotMood = 'idle'
  #live = true
  #figure: HTMLElement | null = null
  #kit: Promise<typeof import('./quib/toss.ts')> | undefined
  /** Ends the toss that is under way. */
  #endToss: (() => void) | undefined

  /** `onOverride` shows another mood than the asked one for a while. */
  constructor(onOverride: (mood: MascotMood | null) => void) {
    this.#onOverride = onOverride
  }

  /** What moves, and how it feels. A still one (not `live`) makes small moves only. */
  show(figure: HTMLElement | null, mood: MascotMood, live: boolean): void {
    this.#figure = figure
    this.#mood = mood
    this.#live = live
  }

  down(pointerId: number, element: Element): void {
    try {
      element.setPointerCapture(pointerId)
    } catch {
      // The press counts without it.
    }
    this.react(this.#tickler.poke(performance.now(), this.#mood))
  }

  up(): void {
    if (!this.#held) return
    this.#held = undefined
    this.tickle()
  }

  react(reaction: MascotReaction): void {
    if (reaction === 'ignore') return
    if (this.#isRolling) {
      if (reaction !== 'press') this.#landing = reaction
      return
    }
    const isGentle = !this.#live
    switch (reaction) {
      case 'press':
        // The fourth press may want it at once.
        if (this.#live) this.#kit ??= import('./quib/toss.ts')
        this.#kit?.catch(() => (this.#kit = undefined))
        this.#held = this.#play('press', { hold: true })
        return
      case 'dizzy': {
        if (this.#mood !== 'idle') this.#onOverride('idle')
        const done = () => {
          this.#tickler.dizzyOver(performance.now())
          this.#onOverride(null)
        }
        if (!isGentle && this.#kit && this.#roomForQuib()) this.#toss(this.#kit, done)
        else {
          this.#play(isGentle ? 'wobble' : 'dizzy', { done })
          if (!isGentle) this.#burst(24, 2350)
        }
        return
      }
      case 'startle':
        this.#startle()
        return
      default:
        this.#play(reaction)
    }
  }

  /** The Zs of a sleeper fly off from where they are. It takes its time to fall asleep again. */
  #startle(): void {
    const figure = this.#figure
    if (!figure) return
    clearTimeout(this.#settling)
    delete figure.dataset.settle
    const sleeping = this.#live && this.#mood === 'asleep' ? [...figure.querySelectorAll<SVGElement>('.orv-zz')] : []
    const places = sleeping.map((letter) => {
      const { opacity, transform } = getComputedStyle(letter)
      Object.assign(letter.style, { opacity, transform, animation: 'none' })
      return new DOMMatrix(transform === 'none' ? undefined : transform)
    })
    this.#onOverride('idle')
    const startle = (this.#startles += 1)
    this.#play('startle', {
      done: () => {
        // It was poked again meanwhile, and that startle ends for both.
        if (startle !== this.#startles) return
        for (const { style } of sleeping) {
          for (const name of ['animation', 'opacity', 'transform', 'transition']) style.removeProperty(name)
        }
        figure.dataset.settle = 'slow'
        this.#onOverride(null)
        this.#settling = setTimeout(() => delete figure.dataset.settle, settleMs)
      },
    })
    // What follows is to begin from where they were held.
    figure.getBoundingClientRect()
    for (const [index, letter] of sleeping.entries()) {
      const [x, y] = scatter[index] ?? [0, 0]
      const { e, f } = places[index]!
      letter.style.transition = 'opacity 160ms ease-out, transform 320ms var(--ease-out)'
      letter.style.opacity = '0'
      letter.style.transform = `translate(${e + x}px, ${f + y}px)`
    }
    this.#burst(3, 200)
  }

  #burst(strength: number, holdMs: number): void {
    const root = this.#figure?.closest('.orv')
    if (root && this.#live) burstLoops(root, strength, holdMs)
  }

  /** What a tap comes to. */
  tickle(): void {
    const tickle = this.#tickler.draw(!this.#live ? 'gentle' : 'full')
    this.#isRolling = tickle === 'roll'
    this.#play(tickle, {
      direction: tickle === 'roll' ? this.#tickler.rollDirection() : 1,
      done: () => {
        this.#isRolling = false
        const landing = this.#landing
        this.#landing = undefined
        if (landing) this.react(landing)
      },
    })
  }

  stop(): void {
    clearTimeout(this.#settling)
    this.#running?.cancel()
    this.#endToss?.()
  }

  /** Quib only stands beside a figure that is large enough to play with. */
  #roomForQuib = (): boolean => (this.#figure?.clientWidth ?? 0) >= smallestForQuib

  #toss(kit: Promise<typeof import('./quib/toss.ts')>, done: () => void): void {
    const root = this.#figure?.closest<HTMLElement>('.orv')
    if (!root) return done()
    // The planet sways on its own meanwhile.
    this.#play('dizzy')
    kit.then(
      ({ toss }) => (root.isConnected ? (this.#endToss = toss(root, done)) : undefined),
      () => done(),
    )
  }

  #play(
    name: keyof typeof moves,
    { hold = false, direction = 1, done }: { hold?: boolean; direction?: 1 | -1; done?: () => void } = {},
  ): Animation | undefined {
    const figure = this.#figure
    if (!figure) return
    this.#running?.cancel()
    const { steps, ms } = moves[name]
    const animation = figure.animate(steps, {
      duration: ms,
      easing: 'ease-in-out',
      fill: hold ? 'forwards' : 'none',
      direction: direction < 0 ? 'reverse' : 'normal',
    })
    this.#running = animation
    // One that is cut short is over, too.
    if (done) animation.finished.then(done, done)
    return animation
  }
}
