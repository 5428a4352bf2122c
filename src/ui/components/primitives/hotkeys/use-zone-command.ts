import { use, useEffect, useEffectEvent } from 'react'
import { KeptViewContext, whileShown } from '#ui/foundation/kept-view.ts'
import { CoveredContext } from '#ui/foundation/page-attention.ts'
import type { CommandBus, CommandHandler } from './command-bus.ts'
import type { KeyboardZoneRef } from './zones.ts'

export interface ZoneCommandOptions {
  /** Null while the zone isn't there yet: nothing is registered then. Without one the command runs anywhere. */
  zone?: KeyboardZoneRef | null
  fallbackWhenNoZone?: boolean
  innermostOnly?: boolean
  enabled?: boolean
}

/** Handles a command while the component is there: `useZoneCommand(useCommandBus(), 'chat-search', openSearch, { zone })`. */
export function useZoneCommand(
  bus: CommandBus | null | undefined,
  commandId: string,
  handler: CommandHandler,
  { zone, fallbackWhenNoZone = false, innermostOnly = false, enabled = true }: ZoneCommandOptions = {},
): void {
  const handle = useEffectEvent(handler)
  const isActive = !use(CoveredContext) && enabled
  const view = use(KeptViewContext)
  useEffect(() => {
    if (!bus || !isActive || zone === null) return
    const options = { ...(zone && { zone }), fallbackWhenNoZone, innermostOnly }
    return whileShown(view, () => bus.on(commandId, (press) => handle(press), options))
  }, [bus, commandId, zone, fallbackWhenNoZone, innermostOnly, isActive, view])
}
