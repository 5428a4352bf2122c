import { createContext, useContext } from 'react'

/** What the controls of a code block act on. */
export interface CodeBlockState {
  code: string
  wrapped: boolean
  toggleWrap: () => void
}

export const CodeBlockContext = createContext<CodeBlockState | null>(null)

export function useCodeBlock(): CodeBlockState {
  const state = useContext(CodeBlockContext)
  if (!state) throw new Error('This control stands in no code block')
  return state
}
