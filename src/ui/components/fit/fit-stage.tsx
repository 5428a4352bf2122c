import {
  createContext,
  use,
  useLayoutEffect,
  useState,
  type ComponentProps,
  type ReactNode,
  type RefObject,
} from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './fit-stage.module.css'
import { watchFitStage } from './watch-fit-stage.ts'
import { isShownAtStage } from './width-model.ts'

/**
 * How far a row must give way to fit: 0 when it has all the room it needs, at most `maxStage`. The element also gets it
 * as `data-fit-stage`. It is a flex row that is there as long as the component is, and its width comes from outside: a
 * row that shrinks with its content would never grow again.
 *
 *   const stage = useFitStage(ref, 2)
 *   <div ref={ref}><FitStageScope stage={stage}>… <HideFromStage at={1}>…</HideFromStage></FitStageScope></div>
 */
export function useFitStage(row: RefObject<Element | null>, maxStage: number): number {
  const [stage, setStage] = useState(0)
  useLayoutEffect(() => (row.current ? watchFitStage(row.current, maxStage, setStage) : undefined), [row, maxStage])
  return Math.min(stage, maxStage)
}

const FitStageContext = createContext(0)

export const FitStageScope = ({ stage, children }: { stage: number; children: ReactNode }) => (
  <FitStageContext value={stage}>{children}</FitStageContext>
)

/** The stage of the `FitStageScope` around a part. */
export const useScopeFitStage = (): number => use(FitStageContext)

/** Spread over a flex row inside the row, whose children are measured one by one. */
export const fitPart = { 'data-fit-part': '' }

export const HideFromStage = ({ at, children }: { at: number; children: ReactNode }) => (
  <StagedPart hideFrom={at}>{children}</StagedPart>
)

/** The narrow form of what a `HideFromStage` beside it hides. */
export const ShowFromStage = ({ at, children }: { at: number; children: ReactNode }) => (
  <StagedPart showFrom={at}>{children}</StagedPart>
)

/** What is hidden stays laid out, unseen and out of reach: its width says when it may come back. */
function StagedPart({ children, ...stages }: { hideFrom?: number; showFrom?: number; children: ReactNode }) {
  const isHidden = !isShownAtStage(stages, useScopeFitStage())
  const whileHidden = isHidden ? '' : undefined
  return (
    <span
      data-fit-hide-from={stages.hideFrom}
      data-fit-show-from={stages.showFrom}
      data-fit-hidden={whileHidden}
      data-fit-copy={whileHidden}
      inert={isHidden}
      className={styles.staged}
    >
      <span data-fit-box="" className={styles.box}>
        {children}
      </span>
    </span>
  )
}

export interface ShrinkingTextProps extends ComponentProps<'span'> {
  from: number
  /** A class with a `max-width`; 4 rem without one. */
  floorClassName?: string | undefined
}

export function ShrinkingText({
  from,
  floorClassName = styles.floor,
  className,
  children,
  ...props
}: ShrinkingTextProps) {
  const isShrunk = useScopeFitStage() >= from
  return (
    <span
      data-slot="shrinking-text"
      data-fit-shrink-from={from}
      {...props}
      className={mergeClassNames(styles.shrinking, className)}
    >
      <span data-fit-text="" className={mergeClassNames(styles.text, isShrunk && floorClassName)}>
        {children}
      </span>
      <span data-fit-floor="" hidden className={floorClassName} />
    </span>
  )
}
