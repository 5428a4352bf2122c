import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { KeyboardZoneRef } from './zones.ts'

/** A handler returns it when the command isn't for it now; the next one is asked. */
export const commandDeclined = Symbol('command declined')

/** Gets the key press that asks for the command; nothing from a menu or the palette. */
export type CommandHandler = (press?: KeyboardEvent) => unknown

export interface CommandOptions {
  /** The command runs only while this zone has the focus. */
  zone?: KeyboardZoneRef
  /** The command also runs while the focus is in no zone. */
  fallbackWhenNoZone?: boolean
  /** The command runs only while no zone inside its own has the focus. */
  innermostOnly?: boolean
}

export interface EligibleHandler {
  handler: CommandHandler
  /** How far inside the page its zone lies; 0 without one. */
  depth: number
}

/** Who handles which command, and where in the page. */
export interface CommandBus {
  /** Answers the function that takes the handler away. */
  on(command: string, handler: CommandHandler, options?: CommandOptions): () => void
  /** The handlers that may run while the focus is in `zones` (outermost first), the nearest and newest first. */
  handlersFor(command: string, zones: readonly KeyboardZoneRef[]): EligibleHandler[]
  onChange(listener: () => void): () => void
}

interface Registration extends CommandOptions {
  handler: CommandHandler
}

export function createCommandBus(): CommandBus {
  const registrations = new Map<string, Registration[]>()
  const listeners = new ListenerSet<void>()
  const announce = () => listeners.call()

  return {
    on(command, handler, options = {}) {
      const registration = { ...options, handler }
      registrations.set(command, [registration, ...(registrations.get(command) ?? [])])
      announce()
      return () => {
        const others = registrations.get(command)?.filter((other) => other !== registration)
        registrations.set(command, others ?? [])
        announce()
      }
    },
    handlersFor: (command, zones) =>
      (registrations.get(command) ?? [])
        .flatMap(({ handler, ...options }): EligibleHandler[] => {
          const depth = depthOf(options, zones)
          return depth === undefined ? [] : [{ handler, depth }]
        })
        .toSorted((a, b) => b.depth - a.depth),
    onChange: listeners.add,
  }
}

/** Nothing where a handler doesn't run. */
function depthOf(
  { zone, fallbackWhenNoZone, innermostOnly }: CommandOptions,
  zones: readonly KeyboardZoneRef[],
): number | undefined {
  if (!zone || (fallbackWhenNoZone && zones.length === 0)) return 0
  const index = zones.indexOf(zone)
  if (index < 0 || (innermostOnly && index < zones.length - 1)) return undefined
  return index + 1
}
