import { createContext, use, type ComponentType, type ReactNode } from 'react'
import type { FrameKind } from '../routes/window-kind.ts'
import { filesByName } from './found-files.ts'

// Places of a window that any folder fills by having a file of the right name, whose default export is one of these
// types. All such files load with the first page, so they stay thin: what they show goes behind `trackLazyResidency`.

/** `NAME.top-bar.tsx`: a control of a main window's top bar. */
export interface TopBarSlot {
  side: 'start' | 'center' | 'end'
  /** Among those of its side, lowest first. */
  order: number
  /** From this stage of a narrowing bar on, it is hidden. Without one it always stays. */
  shedAt?: number
  Component: ComponentType
}

/** `NAME.host.tsx`: dialogs, commands and effects of a whole window. Each has a crash boundary of its own. */
export interface HostSlot {
  windows: readonly FrameKind[]
  /** `outside` the gates it also runs while the window can't connect, or nobody is signed in. */
  gates: 'inside' | 'outside'
  Component: ComponentType
}

/** `NAME.provider.tsx`: a context for the frame, its pages and the hosts inside the gates. */
export interface ProviderSlot {
  /** The lowest lies outermost. */
  order: number
  Component: ComponentType<{ children: ReactNode }>
}

type Named<Slot> = Slot & { name: string }
type Files<Slot> = Record<string, { default: Slot }>

export interface Slots {
  topBar: readonly Named<TopBarSlot>[]
  hosts: readonly Named<HostSlot>[]
  providers: readonly Named<ProviderSlot>[]
}

export function collectSlots(files: {
  topBar: Files<TopBarSlot>
  hosts: Files<HostSlot>
  providers: Files<ProviderSlot>
}): Slots {
  const named = <Slot>(found: Files<Slot>) =>
    [...filesByName(found)].map(([name, module]) => ({ name, ...module.default }))
  const byOrder = (a: { order: number }, b: { order: number }) => a.order - b.order
  return {
    topBar: named(files.topBar).sort(byOrder),
    hosts: named(files.hosts),
    providers: named(files.providers).sort(byOrder),
  }
}

export const SlotsContext = createContext<Slots | null>(null)

export function useSlots(): Slots {
  const slots = use(SlotsContext)
  if (!slots) throw new Error('useSlots needs a SlotsContext around it')
  return slots
}
