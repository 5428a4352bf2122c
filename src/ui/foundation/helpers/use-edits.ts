import { hashKey } from '@tanstack/react-query'
import { useState } from 'react'
import { mergeFields } from '../drafts/merge-fields.ts'

/** The fields of a form. Save them with `mergeFields` from `first`, as another window may have changed what is stored. */
export function useEdits<Form extends object>(initial: () => Form) {
  const [{ first, form }, setState] = useState(() => {
    const opened = initial()
    return { first: opened, form: opened }
  })
  return {
    first,
    form,
    isEdited: hashKey([form]) !== hashKey([first]),
    change: (changes: Partial<Form>) => setState((now) => ({ ...now, form: { ...now.form, ...changes } })),
    /** For what changes without anybody's doing: a field that nobody has edited stays unedited. */
    correct: (changes: Partial<Form>) =>
      setState((now) => {
        const corrected = { ...now.form, ...changes }
        return { first: mergeFields(now.form, corrected, now.first), form: corrected }
      }),
  }
}
