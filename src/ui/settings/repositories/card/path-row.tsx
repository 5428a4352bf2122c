/*
 * Shows a path with an icon for its kind, followed by buttons. The caller may pass its own
 * `actions`; otherwise `PathActions` offers to copy the path and to reveal it in the file manager,
 * each only where the host supports it.
 */
import { Copy, File, Folder, FolderGit2, FolderOpen } from 'lucide-react'
import type { ReactNode } from 'react'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { revealLabelKey, useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRevealInFileManager } from '#ui/shell/hosts/host-operations.ts'
import styles from '../repositories.module.css'

interface PathRowProps {
  path: string
  kind: 'repo' | 'folder' | 'file'
  /** In place of copying and revealing it. */
  actions?: ReactNode
}

/**
 * Keyed by `kind`, so a new kind in `PathRowProps` needs an icon here.
 */
const icons = { repo: FolderGit2, folder: Folder, file: File }

/**
 * The fallback uses `??`, so passing `false` as `actions` shows no buttons at all, while null or
 * undefined brings back the default ones.
 */
export function PathRow({ path, kind, actions }: PathRowProps) {
  const Icon = icons[kind]
  return (
    <div className={styles.pathRow}>
      <Icon aria-hidden className={iconClass()} />
      <span className={styles.path}>{path}</span>
      {actions ?? <PathActions path={path} />}
    </div>
  )
}

function PathActions({ path }: { path: string }) {
  const t = useTranslation()
  // `copied` only switches the button's label, which confirms the copy without a separate message.
  const { available, copied, copy } = useCopiedFlag()
  // Copying and revealing depend on separate conditions, so one button may appear without the
  // other.
  const { reveal: canReveal } = useShellCapabilities()
  const { mutate: reveal } = useRevealInFileManager()
  return (
    <>
      {available && (
        <IconButton
          size="xs"
          label={t(copied ? 'settings.logs.copied' : 'settings.logs.copyPath')}
          onClick={() => void copy(path)}
        >
          <Copy aria-hidden />
        </IconButton>
      )}
      {canReveal && (
        <IconButton size="xs" label={t(revealLabelKey())} onClick={() => reveal(path)}>
          <FolderOpen aria-hidden />
        </IconButton>
      )}
    </>
  )
}
