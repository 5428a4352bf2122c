/*
 * Draws one permission request, from the open question to the line with the decision. The request
 * and its optional tool call are first merged into one description, which supplies the icon, title
 * and details. An artifact call replaces the general heading and details with texts of its own.
 * The state derived from the request goes to `Confirmation`, while the buttons get their actions
 * and pending flag from `usePermissionActions`.
 */
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  Confirmation,
  ConfirmationAbandoned,
  ConfirmationAccepted,
  ConfirmationRejected,
  ConfirmationRequest,
} from '#ui/session/transcript/rows/elements/confirmation.tsx'
import type { PermissionRequestEntry, ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { requestAttribute } from '../request-attribute.ts'
import { artifactApprovalCard } from '../artifacts/artifact-text.ts'
import { ToolIcon } from '../tools/tool-icon.tsx'
import { permissionQuestion, usePermissionActions } from './answers.ts'
import { ApprovalActionRow, pressByNumber } from './approval-action-row.tsx'
import { approvalStateOfPermission } from './approval-state.ts'
import styles from './permission-card.module.css'
import { askedCallOf, describeCall, PermissionSubject } from './permission-subject.tsx'

interface PermissionCardProps {
  request: PermissionRequestEntry
  /** The waiting tool call, if the transcript has it. */
  call?: ToolCallEntry | undefined
  className?: string
}

/** Asks the person what an agent may do. Afterwards it shows their decision in one line. */
export function PermissionCard({ request, call, className }: PermissionCardProps) {
  const t = useTranslation()
  // Details in the request win over those of the call, which only fills gaps.
  const asked = askedCallOf(request, call)
  // Runs for answered requests too, because React needs the same hooks in the same order on every
  // render.
  const { actions, isPending } = usePermissionActions(request)
  const confirmation = approvalStateOfPermission(request)
  // Stays undefined without a `call`, as in `PermissionRequestRow`, and the card then uses the
  // general question and `PermissionSubject`.
  const artifact = call?.artifact && artifactApprovalCard(t, call.artifact.input)
  // An artifact's main text is used even if it is empty, with no fall back to the agent's own
  // sentence.
  const description = artifact ? artifact.main : describeCall(asked)

  /**
   * The line with the decision. It contains the agent's own text of the chosen answer, which may say more than yes or
   * no.
   */
  const outcome = (text: string) => (
    <p className={styles.outcome}>
      <ToolIcon kind={asked.kind} className={styles.icon} />
      <span className={styles.title}>{asked.title}</span>
      <span className={styles.answer}>{[text, confirmation.approval.reason].filter(Boolean).join(' · ')}</span>
    </p>
  )
  // The key handler sits around the text and the buttons, so a number key works wherever the focus
  // is inside the card: 2 presses the second button. Once no buttons are left, `pressByNumber`
  // finds nothing to press and leaves the key alone.
  return (
    <Confirmation
      {...confirmation}
      {...{ [requestAttribute]: request.requestId }}
      onKeyDown={pressByNumber}
      className={mergeClassNames(
        request.resolved ? styles.past : styles.open,
        artifact?.tone === 'danger' && styles.danger,
        className,
      )}
    >
      <ConfirmationRequest className={styles.request}>
        <header className={styles.head}>
          <ToolIcon kind={asked.kind} className={styles.icon} />
          <h3>{artifact?.header ?? t(permissionQuestion(asked.kind))}</h3>
          {description && <p>{description}</p>}
        </header>
        {artifact ? (
          artifact.body && <p className={styles.body}>{artifact.body}</p>
        ) : (
          <PermissionSubject call={asked} sessionId={request.sessionId} />
        )}
        <ApprovalActionRow actions={actions} isPending={isPending} />
      </ConfirmationRequest>
      <ConfirmationAccepted>{outcome(t('permission.allowed'))}</ConfirmationAccepted>
      <ConfirmationRejected>{outcome(t('permission.denied'))}</ConfirmationRejected>
      <ConfirmationAbandoned>{outcome(t('permission.abandoned'))}</ConfirmationAbandoned>
    </Confirmation>
  )
}
