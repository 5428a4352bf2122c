import { useLayoutEffect, useRef, useState, type Ref, type RefObject } from 'react'

type Handler = (event: unknown) => void

/**
 * Between a trigger's element, which is there from the start, and the toolkit's trigger, which comes with its root.
 * Nobody pays for the root of a menu or tooltip that is never used.
 */
export class TriggerRecord {
  /** The element that is seen and pressed. */
  node: HTMLElement | null = null
  #handlers: Readonly<Record<string, Handler>> | null = null
  #replay: (() => void) | null = null

  /** For the element's `ref`. */
  readonly attach = (node: HTMLElement | null): void => {
    this.node = node
  }

  /** Whether the toolkit's trigger is there. */
  get isConnected(): boolean {
    return this.#handlers !== null
  }

  /** Hands an event to the toolkit's trigger: `send('onFocus', event)`. */
  send(name: string, event: unknown): void {
    this.#handlers?.[name]?.(event)
  }

  /** Remembers what to repeat once the toolkit's trigger is there; null forgets it. */
  replayLater(replay: (() => void) | null): void {
    this.#replay = replay
  }

  connect(handlers: Readonly<Record<string, Handler>>): void {
    this.#handlers = handlers
  }

  replay(): void {
    const replay = this.#replay
    this.#replay = null
    replay?.()
  }

  disconnect(): void {
    this.#handlers = null
  }
}

export function useTriggerRecord(): RefObject<TriggerRecord> {
  const [record] = useState(() => ({ current: new TriggerRecord() }))
  return record
}

export interface TriggerRelayProps extends Record<string, unknown> {
  relayRef: RefObject<TriggerRecord>
  /** Hears what the toolkit wants to see on the element, when it has changed. */
  onAttributes: (attributes: Readonly<Record<string, unknown>>) => void
  ref?: Ref<HTMLElement>
}

/** The child of a toolkit's trigger with `asChild`. It draws nothing: the real element stands elsewhere. */
export function TriggerRelay({ relayRef, onAttributes, ref, children: _, ...props }: TriggerRelayProps) {
  const reported = useRef<Readonly<Record<string, unknown>>>({})

  useLayoutEffect(() => {
    const handlers: Record<string, Handler> = {}
    const attributes: Record<string, unknown> = {}
    for (const [name, value] of Object.entries(props)) {
      if (isHandler(name, value)) handlers[name] = value
      else attributes[name] = value
    }
    relayRef.current.connect(handlers)
    if (isShallowEqual(reported.current, attributes)) return
    reported.current = attributes
    onAttributes(attributes)
  })

  useLayoutEffect(() => attachRef(ref, relayRef.current.node), [ref, relayRef])

  useLayoutEffect(() => {
    const record = relayRef.current
    record.replay()
    return () => record.disconnect()
  }, [relayRef])

  return null
}

const isHandler = (name: string, value: unknown): value is Handler =>
  typeof value === 'function' && /^on[A-Z]/.test(name)

function attachRef(ref: Ref<HTMLElement> | undefined, node: HTMLElement | null): (() => void) | undefined {
  if (typeof ref === 'function') {
    const detach = ref(node)
    return typeof detach === 'function' ? detach : () => void ref(null)
  }
  if (!ref) return undefined
  ref.current = node
  return () => {
    ref.current = null
  }
}

function isShallowEqual(a: Readonly<Record<string, unknown>>, b: Readonly<Record<string, unknown>>): boolean {
  const names = Object.keys(a)
  return names.length === Object.keys(b).length && names.every((name) => Object.is(a[name], b[name]))
}
