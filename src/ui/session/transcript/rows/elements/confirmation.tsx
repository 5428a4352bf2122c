import { createContext, use, useMemo, type ComponentProps } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './confirmation.module.css'

/** The state of a tool call that needs an approval. */
export type ApprovalState =
  | 'input-streaming'
  | 'input-available'
  | 'approval-requested'
  | 'approval-responded'
  | 'output-available'
  | 'output-denied'
  | 'approval-abandoned'

export interface Approval {
  id: string
  /** Absent until somebody has decided. */
  approved?: boolean
  reason?: string
}

interface ConfirmationState {
  approval: Approval
  state: ApprovalState
}

const ConfirmationContext = createContext<ConfirmationState | null>(null)

interface ConfirmationProps extends ComponentProps<'div'> {
  approval: Approval | undefined
  state: ApprovalState
}

/**
 * Asks for an approval, and tells later what came of it. Of its parts, only the one for its state shows:
 *
 *   <Confirmation approval={approval} state={state}>
 *     <ConfirmationRequest>…</ConfirmationRequest>
 *     <ConfirmationAccepted>…</ConfirmationAccepted>
 *   </Confirmation>
 */
export function Confirmation({ approval, state, className, ...props }: ConfirmationProps) {
  const value = useMemo(() => (approval ? { approval, state } : null), [approval, state])
  if (!value || state === 'input-streaming' || state === 'input-available') return null
  return (
    <ConfirmationContext value={value}>
      <div
        data-slot="confirmation"
        role={state === 'approval-requested' ? 'alert' : undefined}
        // Otherwise screen readers would read the whole alert again with each change in it.
        aria-atomic={false}
        {...props}
        className={mergeClassNames(styles.card, state !== 'approval-requested' && styles.past, className)}
      />
    </ConfirmationContext>
  )
}

function createConfirmationPart(slot: string, isShown: (confirmation: ConfirmationState) => boolean) {
  return ({ className, ...props }: ComponentProps<'div'>) => {
    const confirmation = use(ConfirmationContext)
    if (!confirmation) throw new Error('The parts of a Confirmation stand in it')
    if (!isShown(confirmation)) return null
    return <div data-slot={slot} {...props} className={mergeClassNames(styles.part, className)} />
  }
}

export const ConfirmationRequest = createConfirmationPart(
  'confirmation-request',
  ({ state }) => state === 'approval-requested',
)
export const ConfirmationAccepted = createConfirmationPart(
  'confirmation-accepted',
  ({ approval, state }) =>
    approval.approved === true && (state === 'approval-responded' || state === 'output-available'),
)
export const ConfirmationRejected = createConfirmationPart(
  'confirmation-rejected',
  ({ approval, state }) => approval.approved === false && (state === 'approval-responded' || state === 'output-denied'),
)
export const ConfirmationAbandoned = createConfirmationPart(
  'confirmation-abandoned',
  ({ state }) => state === 'approval-abandoned',
)
