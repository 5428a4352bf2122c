/*
 * Draws a step as number and label, either plain or, with `shedAt`, in a form whose label can give
 * way. That form holds the label twice, once visually hidden for screen readers and once visible
 * but `aria-hidden`, so it is read out once whether or not the visible one is there.
 */
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { TopBarShed } from '#ui/shell/frame/top-bar/shed.tsx'
import styles from './strip.module.css'

interface StepNumberLabelProps {
  number: number
  label: string
  /** From this stage of a narrowing bar on, only the number is seen. */
  shedAt?: number
}

export const StepNumberLabel = ({ number, label, shedAt }: StepNumberLabelProps) =>
  shedAt === undefined ? (
    <>
      <span aria-hidden>{number} </span>
      {label}
    </>
  ) : (
    <span className={styles.step}>
      <span aria-hidden className={styles.number}>
        {number}
      </span>
      <VisuallyHidden>{label}</VisuallyHidden>
      <span aria-hidden>
        <TopBarShed at={shedAt} interactive>
          {label}
        </TopBarShed>
      </span>
    </span>
  )
