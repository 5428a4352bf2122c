/*
 * Turns a file name in a conversation into a button that opens the file, and explains in a tooltip
 * how to open it outside. The name is first looked up through the conversation's probe; the press
 * then goes to the opener that the transcript shares among its rows.
 */
import { useEffect, type ReactNode } from 'react'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useProbedFile } from '../chat-code.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { InsideLinkContext } from '../inside-link.ts'
import type { FileCandidate } from './file-candidate.ts'
import styles from './file-link.module.css'
import { useFileApps } from './open-file.ts'
import { useTranscriptFiles } from './transcript-files.tsx'

interface InlineFileReferenceProps {
  file: FileCandidate
  /** Shown as they are until the file is known to exist. */
  children: ReactNode
}

export function InlineFileReference({ file, children }: InlineFileReferenceProps) {
  const found = useProbedFile(file.path)
  const files = useTranscriptFiles()
  // Without a confirmed file or a surrounding transcript, the children stay as they are, with no
  // button around them.
  if (found?.state !== 'file' || !files) return children
  // The press keeps the line and column from the text but takes the path that the probe found.
  return (
    <OptionalTooltip content={files.opensOutside && <FileLinkClickHint />}>
      <button
        type="button"
        className={styles.link}
        onClick={(click) => void files.openFile({ ...file, path: found.path }, click)}
      >
        <InsideLinkContext value={true}>{children}</InsideLinkContext>
      </button>
    </OptionalTooltip>
  )
}

/** Says how a click opens the file outside of Orvane. */
export function FileLinkClickHint() {
  const t = useTranslation()
  const apps = useFileApps()
  const refresh = apps?.refresh
  // The list of installed editors never goes stale by itself, so it is fetched again when the hint
  // appears. The effect stands before the early return because hooks must run in the same order on
  // every render.
  useEffect(() => refresh?.(), [refresh])
  if (!apps) return null
  // The hint shows only the keys that are held while clicking, without the letter of the combination.
  const held = comboKeycaps('Mod+Shift+A', { isMac: isMacPlatform(), t }).slice(0, -1)
  // editorId is undefined when the default application is the target, which selects the other
  // text.
  return (
    <span className={styles.hint}>
      <Keycaps parts={held} size="sm" />
      {t(apps.editorId ? 'fileLink.editorClickHint' : 'fileLink.defaultAppClickHint')}
    </span>
  )
}
