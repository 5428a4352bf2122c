/*
 * Keeps the typed text in state of its own and, on each change, hands the parent its trimmed,
 * non-empty parts.
 */
import { useState } from 'react'
import { Input, type InputProps } from '#ui/components/inputs/text-inputs.tsx'

interface ListInputProps extends Omit<InputProps, 'value' | 'defaultValue' | 'onChange'> {
  values: readonly string[]
  onValuesChange: (values: string[]) => void
}

/** Several texts in one line, separated by commas. */
export function ListInput({ values, onValuesChange, ...props }: ListInputProps) {
  // `values` seeds the text only on mount, so typing "14, " keeps the comma although the parent
  // receives just ["14"].
  const [text, setText] = useState(values.join(', '))
  return (
    <Input
      {...props}
      value={text}
      onChange={(event) => {
        setText(event.target.value)
        const parts = event.target.value.split(',').map((part) => part.trim())
        onValuesChange(parts.filter(Boolean))
      }}
    />
  )
}
