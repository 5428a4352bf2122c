/*
 * Sends touch and mouse input through the browser's debugging protocol instead of dispatching DOM
 * events. A device remembers its position and its own clock. A gesture goes `down`, `moveBy`,
 * `up`, each awaited, and points are given in the test frame's coordinates.
 */
import { cdp } from 'vitest/browser'

export interface Point {
  x: number
  y: number
}

const send = (method: string, params: object) =>
  (cdp() as { send(method: string, params: object): Promise<unknown> }).send(method, params)

/** The browser counts from the corner of its page, in which the test's frame lies, perhaps scaled down. */
function inPage({ x, y }: Point): Point {
  const { left, top, width } = window.frameElement!.getBoundingClientRect()
  // With a frame 400 px wide inside but drawn at 200, the scale is 0.5, so x = 100 lands 50 px
  // right of the frame's left edge.
  const scale = width / innerWidth
  return { x: left + x * scale, y: top + y * scale }
}

export function centreOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + height / 2 }
}

/** Input that goes through the browser as a person's does. Each event is `gapMs` after the last, however busy the machine is. */
function createDevice(dispatch: (phase: 'down' | 'move' | 'up', at: Point, timestamp: number) => Promise<unknown>) {
  let at: Point = { x: 0, y: 0 }
  let timeMs = 0
  const act = async (phase: 'down' | 'move' | 'up', gapMs: number) => {
    timeMs += gapMs
    // The protocol takes seconds, the device counts milliseconds.
    await dispatch(phase, inPage(at), timeMs / 1000)
    // Lets the page reach a frame before the next event follows.
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
  return {
    down(point: Point) {
      at = point
      // The device's clock may run ahead of real time, as ten moves of 150 ms add 1500 ms however
      // fast they are sent. Taking the larger value keeps timestamps from going backwards.
      timeMs = Math.max(timeMs, Date.now())
      return act('down', 1)
    },
    async moveBy({ x = 0, y = 0 }: Partial<Point>, { steps = 1, gapMs = 150 } = {}) {
      for (let step = 0; step < steps; step += 1) {
        // Each step covers an equal share: x = 30 in 3 steps moves 10 at a time.
        at = { x: at.x + x / steps, y: at.y + y / steps }
        await act('move', gapMs)
      }
    },
    up: () => act('up', 1),
  }
}

const touchTypes = { down: 'touchStart', move: 'touchMove', up: 'touchEnd' }
/**
 * Already in page coordinates, so `addSecond` must not convert it again. It is unset until the
 * finger's first event.
 */
let lastTouch: Point

export const finger = {
  ...createDevice((phase, at, timestamp) => {
    lastTouch = at
    return send('Input.dispatchTouchEvent', {
      type: touchTypes[phase],
      touchPoints: phase === 'up' ? [] : [at],
      timestamp,
    })
  }),
  addSecond: () =>
    send('Input.dispatchTouchEvent', {
      type: 'touchStart',
      touchPoints: [
        { ...lastTouch, id: 0 },
        { ...lastTouch, x: lastTouch.x + 30, id: 1 },
      ],
    }),
}

const mouseTypes = { down: 'mousePressed', move: 'mouseMoved', up: 'mouseReleased' }

export const mouse = createDevice((phase, at, timestamp) =>
  send('Input.dispatchMouseEvent', { type: mouseTypes[phase], ...at, button: 'left', clickCount: 1, timestamp }),
)

export async function emulateReducedMotion(isReduced: boolean): Promise<void> {
  const features = [{ name: 'prefers-reduced-motion', value: isReduced ? 'reduce' : '' }]
  await send('Emulation.setEmulatedMedia', { features })
}
