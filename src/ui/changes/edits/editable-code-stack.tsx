import { lazy } from 'react'

/** The renderer is large, and comes with the first code that is shown. */
export const EditableCodeStack = lazy(async () => ({
  default: (await import('./drawn-editable-stack.tsx')).DrawnEditableStack,
}))
