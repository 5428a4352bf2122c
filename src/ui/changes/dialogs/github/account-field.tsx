/*
 * Lists the usable GitHub connections in a select and hands the chosen token id to the parent,
 * which owns the choice. The labels come as a map by token id, so its keys serve as the option
 * values.
 */
import { useId } from 'react'
import { Field, type FieldMessage } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  distinctProviderAccountLabels,
  listUsableConnections,
  useGitHubProvider,
} from '#ui/providers/data/connections/connection-choice.ts'

interface AccountFieldProps {
  /** Empty while none is chosen. */
  connectionId: string
  /**
   * Gets the token id of the chosen account.
   */
  onChange: (connectionId: string) => void
  disabled: boolean
  message?: FieldMessage | null
}

/** Which of the person's GitHub accounts acts. */
export function AccountField({ connectionId, onChange, disabled, message }: AccountFieldProps) {
  const t = useTranslation()
  const id = useId()
  const github = useGitHubProvider()
  // Empty until the provider is known. A connectionId that isn't among the labels shows as the
  // placeholder, but the parent's value stays as it is.
  const labels = distinctProviderAccountLabels(github ? listUsableConnections(github) : [], 'github')
  return (
    <Field label={t('githubIssues.account')} htmlFor={id} message={message}>
      <Select value={labels.has(connectionId) ? connectionId : ''} onValueChange={onChange} disabled={disabled}>
        <SelectTrigger id={id}>
          <SelectValue placeholder={t('githubIssues.chooseAccount')} />
        </SelectTrigger>
        <SelectContent>
          {[...labels].map(([tokenId, label]) => (
            <SelectItem key={tokenId} value={tokenId}>
              {label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </Field>
  )
}
