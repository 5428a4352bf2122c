import { useEffect, type ReactNode } from 'react'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import { useConfirmedPath } from './confirm-path.ts'
import type { FileCandidate } from './file-candidate.ts'
import styles from './file-link.module.css'
import { useFileApps, useFileOpener, useOutsideApps } from './open-file.ts'

interface InlineFileReferenceProps {
  file: FileCandidate
  /** The code span, as it stands while nobody knows whether there is such a file. */
  children: ReactNode
}

export function InlineFileReference(props: InlineFileReferenceProps) {
  return useOutsideApps() ? <OpenableReference {...props} /> : props.children
}

function OpenableReference({ file, children }: InlineFileReferenceProps) {
  const path = useConfirmedPath(useTranscriptScope().sessionId, file.path)
  const openFile = useFileOpener()
  if (!path || !openFile) return children
  return (
    <Tooltip>
      <TooltipTrigger className={styles.link} onClick={(click) => void openFile({ ...file, path }, click)}>
        {children}
      </TooltipTrigger>
      <TooltipContent>
        <FileLinkClickHint />
      </TooltipContent>
    </Tooltip>
  )
}

/** Says how a file link opens its file outside of Orvane. */
export function FileLinkClickHint() {
  const t = useTranslation()
  const apps = useFileApps()
  const refresh = apps?.refresh
  useEffect(() => refresh?.(), [refresh])
  if (!apps) return null
  // A combination without its key: only what is held while clicking.
  const held = comboKeycaps('Mod+Shift+A', { isMac: isMacPlatform(), t }).slice(0, -1)
  return (
    <span className={styles.hint}>
      <Keycaps parts={held} size="sm" />
      {t(apps.editorId ? 'fileLink.editorClickHint' : 'fileLink.defaultAppClickHint')}
    </span>
  )
}
