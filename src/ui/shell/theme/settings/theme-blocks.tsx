/*
 * Holds the small building blocks that the theme settings share: the update button, the folder
 * button, an action tile and a message panel. The update button draws an offer that its parent
 * prepared, and the folder button finds out for itself what the window can do. The action tile and
 * the panel keep no state and show what they are given.
 */
import { ArrowUp, Check, Copy, Folder, FolderOpen, Moon, Sun, type LucideIcon } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useThemeCapabilities } from '../list/theme-queries.ts'
import { themesBridge } from '../list/themes-bridge.ts'
import styles from './theme-settings.module.css'

export const polarityIcons = { dark: Moon, light: Sun } as const

export interface ThemeUpdateOffer {
  /** Missing for an update from the gallery. */
  host?: string
  version?: string | undefined
  /**
   * The parent owns this flag and `update`; the button only reflects the one and calls the other.
   */
  isUpdating: boolean
  update: () => void
}

interface ThemeUpdateButtonProps {
  offer: ThemeUpdateOffer
  name: string
  variant: 'chip' | 'row'
}

export function ThemeUpdateButton({ offer, name, variant }: ThemeUpdateButtonProps) {
  const t = useTranslation()
  const { host, version, isUpdating, update } = offer
  const fromHost = (from: string) =>
    version
      ? t('settings.theme.updateToVersionFromHost', { name, version, host: from })
      : t('settings.theme.updateFromHost', { name, host: from })
  // Without a host, a missing version becomes empty text, and `trim` removes the space that this
  // can leave at the end.
  const label = host ? fromHost(host) : t('settings.theme.updateTo', { name, version: version ?? '' }).trim()
  // The chip shows just an arrow, so the label is its only text. The row shows the same word for
  // every theme, so its label adds the name to tell the buttons apart.
  return variant === 'chip' ? (
    <IconButton label={label} size="xs" variant="outline" className={styles.chip} loading={isUpdating} onClick={update}>
      <ArrowUp />
    </IconButton>
  ) : (
    <Button size="sm" aria-label={label} loading={isUpdating} onClick={update}>
      {t('settings.theme.update')}
    </Button>
  )
}

/**
 * Takes one of three forms. With a bridge it opens the folder; without one it copies the folder's
 * path; where the clipboard isn't available either, it only names the path in its label.
 */
export function ThemeFolderButton() {
  const t = useTranslation()
  const folder = useThemeCapabilities()?.folder
  const clipboard = useCopiedFlag()
  const bridge = themesBridge()
  if (bridge) {
    // The failure is caught here and shown as a toast, so the click handler can drop the promise.
    const open = () =>
      bridge.openFolder().catch((cause: unknown) => toast.error({ title: t('settings.theme.openFailed'), cause }))
    return (
      <IconButton label={t('settings.theme.openFolder')} onClick={() => void open()}>
        <FolderOpen />
      </IconButton>
    )
  }
  // The path is unknown until the capabilities are read, so nothing is drawn before that.
  if (!folder) return null
  return clipboard.available ? (
    <IconButton label={t('settings.theme.copyFolderPath', { folder })} onClick={() => void clipboard.copy(folder)}>
      {clipboard.copied ? <Check /> : <Copy />}
    </IconButton>
  ) : (
    <IconButton label={t('settings.theme.folderAt', { folder })} aria-disabled>
      <Folder />
    </IconButton>
  )
}

interface ThemeActionTileProps {
  icon: LucideIcon
  label: string
  onSelect: () => void
  form: 'grid' | 'list'
  /** For who gives it the focus. */
  ref?: Ref<HTMLButtonElement>
}

export const ThemeActionTile = ({ icon: Icon, label, onSelect, form, ref }: ThemeActionTileProps) => (
  <button
    ref={ref}
    type="button"
    className={mergeClassNames(styles.action, form === 'list' && styles.actionInList)}
    onClick={onSelect}
  >
    <span className={styles.placeholder}>
      <Icon aria-hidden />
    </span>
    {label}
  </button>
)

export const ThemeMessagePanel = (props: { title: string; alert?: boolean; children: ReactNode }) => (
  <div role={props.alert ? 'alert' : undefined} className={styles.message}>
    <h3>{props.title}</h3>
    {props.children}
  </div>
)
