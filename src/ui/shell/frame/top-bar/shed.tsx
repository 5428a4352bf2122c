import { createContext, use, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import styles from './top-bar.module.css'

/** Below each of these widths in pixels, the bar sheds one more stage. */
const stageWidths = [1100, 900, 720, 560]

const ShedStageContext = createContext(0)

/** Gives its subtree a stage; with 0 nothing in there is shed. */
export const ShedStage = ShedStageContext

/** Whether the bar is narrow enough to shed what is marked with this stage, from 1 to 4. */
export function useIsShed(at: number | undefined): boolean {
  const stage = use(ShedStageContext)
  return at !== undefined && stage >= at
}

export function useMeasuredShedStage(bar: RefObject<HTMLElement | null>): number {
  const [stage, setStage] = useState(0)
  useLayoutEffect(() => {
    const element = bar.current
    if (!element) return
    const measure = () => setStage(stageWidths.filter((width) => element.clientWidth < width).length)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [bar])
  return stage
}

export interface TopBarShedProps {
  at?: number | undefined
  /** The part holds controls, which leave the tab order with it. Words alone stay for assistive technology. */
  interactive?: boolean
  /** Room before the content, in units of `--spacing`, which goes with it. */
  extra?: number
  /** Where the focus goes when the control that has it is shed; else to the bar's first control. */
  refocus?: () => HTMLElement | null | undefined
  children: ReactNode
}

/** Hides its content from the stage `at` on. The content stays mounted. */
export function TopBarShed({ at, ...props }: TopBarShedProps) {
  return at === undefined ? props.children : <Shed at={at} {...props} />
}

function Shed({ at, interactive = false, extra = 0, refocus, children }: TopBarShedProps) {
  const isShed = useIsShed(at)
  const element = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    if (!isShed || !element.current?.contains(document.activeElement)) return
    const controls = element.current.closest('header')?.querySelectorAll<HTMLElement>('button, a[href]') ?? []
    const next = refocus?.() ?? [...controls].find((control) => control.checkVisibility())
    next?.focus()
  }, [isShed, refocus])

  if (isShed && !interactive) return <VisuallyHidden>{children}</VisuallyHidden>
  return (
    <span
      ref={element}
      data-slot="top-bar-shed"
      hidden={isShed}
      className={styles.shed}
      style={{ marginInlineStart: `calc(var(--spacing) * ${extra})` }}
    >
      {children}
    </span>
  )
}
