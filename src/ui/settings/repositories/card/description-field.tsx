/*
 * Renders the description text area of a repository with a small badge that tells where the text
 * came from. It keeps no state: the text and the `touched` flag come in as props, and typing, blur
 * and key presses go back out through the callbacks.
 */
import type { KeyboardEventHandler } from 'react'
import type { RepoFacts } from '#common/repositories/catalog.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface RepoDescriptionFieldProps {
  id: string
  value: string
  /** The person has written in it. */
  touched: boolean
  /** Where the text was found otherwise. */
  origin: RepoFacts['descriptionOrigin']
  placeholder?: string
  onChange: (value: string) => void
  onBlur?: () => void
  onKeyDown?: KeyboardEventHandler
}

export function RepoDescriptionField(props: RepoDescriptionFieldProps) {
  const { id, value, touched, origin, placeholder, onChange, onBlur, onKeyDown } = props
  const t = useTranslation()
  // An edit outranks the origin, so a touched text found in the readme shows `edited`. Any origin
  // other than `readme` or `manifest` gives null, and then no badge is drawn.
  const chip = touched ? 'edited' : origin === 'readme' ? 'fromReadme' : origin === 'manifest' ? 'fromManifest' : null
  return (
    <Field
      label={t('repo.card.description')}
      htmlFor={id}
      aside={chip && <Badge size="compact">{t(`repo.card.${chip}`)}</Badge>}
    >
      <TextArea
        id={id}
        rows={2}
        value={value}
        placeholder={placeholder}
        onChange={({ target }) => onChange(target.value)}
        onBlur={onBlur}
        onKeyDown={onKeyDown}
      />
    </Field>
  )
}
