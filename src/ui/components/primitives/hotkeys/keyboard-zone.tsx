import { createContext, use, useCallback, useMemo, useState, type ReactNode } from 'react'
import { bindZones, zoneAttribute, type KeyboardZoneRef } from './zones.ts'

const ZonesContext = createContext<readonly KeyboardZoneRef[]>([])

export interface KeyboardZoneProps {
  zone?: KeyboardZoneRef
  name?: string
  children: ReactNode
}

/** Makes its children a zone. Inside a zone of the same name it is part of that one, unless it brings its own. */
export function KeyboardZone({ zone, name = '', children }: KeyboardZoneProps) {
  const parents = use(ZonesContext)
  const [own] = useState<KeyboardZoneRef>(() => ({ name }))
  const current = zone ?? own
  const zones = useMemo(() => [...parents, current], [parents, current])
  const bind = useCallback(
    (element: Element | null) => {
      if (element) bindZones(element, zones)
    },
    [zones],
  )

  if (!zone && parents.some((parent) => parent.name === name)) return children
  return (
    <ZonesContext value={zones}>
      <div ref={bind} {...{ [zoneAttribute]: current.name }} style={{ display: 'contents' }}>
        {children}
      </div>
    </ZonesContext>
  )
}

/** The zone of this name around the component, or the innermost one; null when there is none. */
export function useKeyboardZone(name?: string): KeyboardZoneRef | null {
  const zones = use(ZonesContext)
  return zones.findLast((zone) => name === undefined || zone.name === name) ?? null
}
