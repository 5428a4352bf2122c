/*
 * Renders the read-aloud button and the toggle for continuous reading in the terminal's bar, or
 * nothing when the session has no controls for it.
 */
import { Volume2 } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useReadAloudControls } from '#ui/session/read-aloud/use-read-aloud.ts'
import { ContinuousReadAloudToggle } from '#ui/session/status/continuous-read-aloud-toggle.tsx'
import { continuousReadAloud } from '../read-aloud/continuous-read-aloud.ts'

interface TerminalReadAloudProps {
  sessionId: string
  readSelection: () => string
}

/** The button that reads replies aloud: from the selected line on, or the last one. */
export function TerminalReadAloud({ sessionId, readSelection }: TerminalReadAloudProps) {
  const t = useTranslation()
  const controls = useReadAloudControls(sessionId)
  // Must stay below the hooks, which have to run on each render.
  if (!controls) return null
  const read = () => {
    // The selection is read at the click. Blank lines are dropped and the others stay untrimmed:
    // an empty line followed by "Done." gives one line to start from, while a selection of only
    // white space counts as none.
    const lines = readSelection()
      .split('\n')
      .filter((line) => line.trim() !== '')
    if (lines.length > 0) controls.readFrom(lines)
    else controls.readLast()
  }
  return (
    <>
      <IconButton label={t('chat.readAloud.lastReply')} onClick={read}>
        <Volume2 aria-hidden />
      </IconButton>
      <ContinuousReadAloudToggle sessionId={sessionId} readAloud={continuousReadAloud} variant="composer" />
    </>
  )
}
