/*
 * Lays out the registered controls on three sides of a header. The header's own width gives the
 * stage, which reaches the controls through context, so all of them shed by the same measure.
 */
import { Suspense, useRef } from 'react'
import { useSlots, type TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { CrashBoundary } from '../crash-boundary.tsx'
import { ShedStage, TopBarShed, useMeasuredShedStage } from './shed.tsx'
import styles from './top-bar.module.css'

/**
 * A control that crashes leaves a gap, and the others go on working.
 */
const nothing = () => null

/** Every `*.top-bar.tsx`, in one line that never wraps. */
export function TopBar() {
  const bar = useRef<HTMLElement>(null)
  // A bar 800 pixels wide is below 1100 and 900, which makes stage 2.
  const stage = useMeasuredShedStage(bar)
  return (
    <ShedStage value={stage}>
      <header ref={bar} data-slot="top-bar" data-shed-stage={stage} className={styles.bar}>
        <Side side="start" />
        <Side side="center" />
        <Side side="end" />
      </header>
    </ShedStage>
  )
}

function Side({ side }: Pick<TopBarSlot, 'side'>) {
  // Keeps the order in which the slots come.
  const controls = useSlots().topBar.filter((slot) => slot.side === side)
  return (
    <div className={styles[side]}>
      {controls.map(({ name, shedAt, Component }) => (
        <CrashBoundary key={name} fallback={nothing}>
          <Suspense>
            <TopBarShed at={shedAt} interactive>
              <Component />
            </TopBarShed>
          </Suspense>
        </CrashBoundary>
      ))}
    </div>
  )
}
