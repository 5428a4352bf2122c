import { Suspense, type ReactNode } from 'react'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { useSlots, type HostSlot } from '#ui/foundation/slots/slots.ts'
import { CrashBoundary } from './crash-boundary.tsx'

const nothing = () => null

/** Every `*.host.tsx` that runs in this kind of window, on this side of the gates. */
export function SlotHosts({ gates }: Pick<HostSlot, 'gates'>) {
  const kind = useFrameKind()
  return useSlots()
    .hosts.filter((host) => host.gates === gates && host.windows.includes(kind))
    .map(({ name, Component }) => (
      <CrashBoundary key={name} fallback={nothing}>
        <Suspense>
          <Component />
        </Suspense>
      </CrashBoundary>
    ))
}

/** Every `*.provider.tsx`, around the children. */
export function SlotProviders({ children }: { children: ReactNode }) {
  return useSlots().providers.reduceRight((inner, { Component }) => <Component>{inner}</Component>, children)
}
