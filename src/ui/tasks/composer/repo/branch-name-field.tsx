/*
 * Draws the input for a new branch's name, whose text the parent holds, and takes its placeholder
 * and hint from the separately derived `state`.
 */
import { useId } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './branch-picker.module.css'
import type { BranchNameState } from './branch-name.ts'

interface BranchNameFieldProps {
  /** The name as it is typed. */
  text: string
  state: BranchNameState
  /**
   * Compared exactly, including upper and lower case.
   */
  branchNames: readonly string[]
  disabled?: boolean
  onChange: (text: string) => void
}

/** Left empty, the branch is named when the task starts. */
export function BranchNameField({ text, state, branchNames, disabled = false, onChange }: BranchNameFieldProps) {
  const t = useTranslation()
  const id = useId()
  // The provisional state carries no value, so the general placeholder text is shown.
  const value = state.kind === 'provisional' ? undefined : state.value
  // Only the generating and suggested states have this property; for the others there is no
  // dropped prefix to report.
  const dropped = 'prefixDroppedFor' in state ? state.prefixDroppedFor : null
  // Checks the cleaned name in `state` and not the raw text, so the spelling compared may differ
  // from what the field shows.
  const isTaken = state.kind === 'edited' && branchNames.includes(state.value)
  // A taken name and a dropped prefix never meet, because an edited state has no
  // `prefixDroppedFor`.
  const hint = isTaken
    ? t('taskComposer.branchName.taken')
    : dropped && t('taskComposer.branchName.prefixDropped', { branch: dropped })
  return (
    <div className={styles.field}>
      <label htmlFor={id}>{t('taskComposer.branchName.label')}</label>
      <Input
        id={id}
        size="sm"
        spellCheck={false}
        autoComplete="off"
        disabled={disabled}
        placeholder={(state.kind !== 'edited' && value) || t('taskComposer.branchName.placeholder')}
        value={text}
        aria-describedby={hint ? `${id}-hint` : undefined}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
      {hint && (
        <p id={`${id}-hint`} className={styles.hint}>
          {hint}
        </p>
      )}
    </div>
  )
}
