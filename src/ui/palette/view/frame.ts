import { createContext, use, useLayoutEffect } from 'react'
import type { AnswerSheet } from '#ui/session/answers/answer-sheet.ts'
import type { usePaletteAnswers } from '#ui/session/answers/use-palette-answers.ts'
import type { PaletteTab, PaletteView } from '../palette-view.ts'

/** A row whose request can be answered by keys. */
export interface AnswerableRow {
  value: string
  sheet: AnswerSheet
}

/** What the rows of each tab get from the palette around them. */
export interface PaletteFrame {
  /** The task on screen. */
  taskId: string | undefined
  view: PaletteView
  /** Whether the rows are for a text. */
  hasQuery: boolean
  close: () => void
  /** With another text, or the one that stands there. */
  showTab: (tab: PaletteTab, text?: string) => void
  answers: ReturnType<typeof usePaletteAnswers>
  setAnswerable: (rows: readonly AnswerableRow[]) => void
  /** Asks for other keys of that command. */
  changeShortcut: (commandId: string) => void
  /** Changes when other results have come for the same text; `stale` while the shown ones are those of an earlier text. */
  setResultsKey: (key: string) => void
}

/** The text that the rows are for. Not of the frame, so that a key draws only what follows the text. */
export const PaletteQueryContext = createContext('')

export const usePaletteQuery = (): string => use(PaletteQueryContext)

/** Tells which results the rows show, before any further key: Enter must not open what an earlier text has found. */
export function useResultsKey({ setResultsKey }: PaletteFrame, key: string): void {
  useLayoutEffect(() => {
    setResultsKey(key)
    return () => setResultsKey('')
  }, [setResultsKey, key])
}
