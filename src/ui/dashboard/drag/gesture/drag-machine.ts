/** A finger has to rest before a card comes along: moving it at once scrolls. */
const holdMs = 350
const leastMovePx = { pointer: 5, touch: 10 } as const

export type DragInput = 'pointer' | 'touch'

export interface Point {
  x: number
  y: number
}

/** `hitKey`: what lies under the point; null for nothing that takes cards. */
export type DragEvent =
  | ({ kind: 'press'; input: DragInput; taskId: string; originKey: string } & Point)
  | ({ kind: 'move'; isDown: boolean; hitKey: string | null } & Point)
  | { kind: 'timer'; hitKey: string | null }
  /** `accepts`: whether the target takes at least one of the cards. */
  | { kind: 'release'; hitKey: string | null; accepts: boolean }
  /** `isDown`: the button is still held, as after a press of Escape. */
  | { kind: 'cancel'; isDown: boolean }

export type DragCommand =
  | { kind: 'startHoldTimer'; ms: number }
  | { kind: 'clearHoldTimer' }
  | { kind: 'lift'; taskId: string; via: DragInput; originKey: string; overKey: string | null }
  | { kind: 'setOver'; key: string | null }
  | { kind: 'drop' | 'refused'; taskId: string; key: string; via: DragInput }
  | { kind: 'cancel'; taskId: string }
  /** A finger was lifted where it had picked the card up. */
  | { kind: 'rest'; taskId: string }
  | { kind: 'swallowClick' }

interface PressedCard extends Point {
  taskId: string
  originKey: string
  input: DragInput
}

export type DragState =
  | { phase: 'idle' }
  | ({ phase: 'pressed' } & PressedCard)
  | ({ phase: 'lifted'; hasMoved: boolean } & PressedCard)
  /** The drag is over, and the button still down. */
  | { phase: 'spent' }

const idle: DragState = { phase: 'idle' }

/** What a press on a card becomes. It remembers nothing itself. */
export function stepDrag(state: DragState, event: DragEvent): { state: DragState; commands: DragCommand[] } {
  const stay = (...commands: DragCommand[]) => ({ state, commands })
  if (event.kind === 'press') {
    const { kind: _kind, ...card } = event
    const isHeld = event.input === 'touch'
    return {
      state: { phase: 'pressed', ...card },
      commands: isHeld ? [{ kind: 'startHoldTimer', ms: holdMs }] : [],
    }
  }
  if (state.phase === 'idle') return stay()
  if (state.phase === 'spent') {
    return event.kind === 'release' ? { state: idle, commands: [{ kind: 'swallowClick' }] } : stay()
  }
  const { taskId, originKey, input: via } = state
  const lift = (hitKey: string | null, hasMoved: boolean) => ({
    state: { ...state, phase: 'lifted' as const, hasMoved },
    commands: [{ kind: 'lift' as const, taskId, via, originKey, overKey: hitKey }],
  })
  const hasLeft = (point: Point) => Math.hypot(point.x - state.x, point.y - state.y) >= leastMovePx[via]

  if (state.phase === 'pressed') {
    switch (event.kind) {
      case 'timer':
        return lift(event.hitKey, false)
      case 'move':
        if (!event.isDown) return { state: idle, commands: [] }
        if (!hasLeft(event)) return stay()
        return via === 'pointer' ? lift(event.hitKey, true) : { state: idle, commands: [{ kind: 'clearHoldTimer' }] }
      default:
        return { state: idle, commands: [{ kind: 'clearHoldTimer' }] }
    }
  }
  switch (event.kind) {
    case 'move':
      if (!event.isDown) return { state: idle, commands: [{ kind: 'cancel', taskId }] }
      return {
        state: { ...state, hasMoved: state.hasMoved || hasLeft(event) },
        commands: [{ kind: 'setOver', key: event.hitKey }],
      }
    case 'release': {
      const { accepts, hitKey: key } = event
      const after: DragCommand[] = [{ kind: 'swallowClick' }]
      if (!state.hasMoved) return { state: idle, commands: [{ kind: 'rest', taskId }, ...after] }
      if (key === null) return { state: idle, commands: [{ kind: 'cancel', taskId }, ...after] }
      if (accepts) return { state: idle, commands: [{ kind: 'drop', taskId, key, via }, ...after] }
      return {
        state: idle,
        commands: [{ kind: 'refused', taskId, key, via }, { kind: 'cancel', taskId }, ...after],
      }
    }
    case 'cancel':
      return { state: event.isDown ? { phase: 'spent' } : idle, commands: [{ kind: 'cancel', taskId }] }
    case 'timer':
      return stay()
  }
}
