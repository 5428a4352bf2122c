import { PanelRight } from 'lucide-react'
import { createContext, use, useEffect, type KeyboardEvent, type ReactNode } from 'react'
import { useMeasuredFlag } from '#ui/components/panes/use-measured-flag.ts'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

const command = 'add-dialog-preview'
/** Narrower than this, a list and a preview are both too narrow to be read. */
const roomyWidthPx = 760

/** Whether the person wants previews while they add resources. */
const wantsPreview = createStoredValue('addDialogPreview', (stored) => stored !== false)

const togglePreview = () => wantsPreview.update((isOn) => !isOn)

/** The dialog hears whether a preview would have room; null before that is known, and where none is shown. */
export const PreviewRoomContext = createContext<((room: boolean | null) => void) | null>(null)

/** `measureBody` is for the dialog's body. */
export function useAddDialogPreviewRoom(enabled: boolean, width = roomyWidthPx) {
  const on = usePageValue(wantsPreview)
  const [measureBody, isNarrow, isMeasured] = useMeasuredFlag(width)
  const room = isMeasured && !isNarrow
  const listener = use(PreviewRoomContext)
  useEffect(() => {
    if (!enabled || !isMeasured) return
    listener?.(room)
    return () => listener?.(null)
  }, [enabled, isMeasured, listener, room])
  return { on, room, measureBody, show: enabled && on && room }
}

interface PreviewToggle {
  toggle: ReactNode
  /** Answers whether the key was meant for it. */
  shortcut: (event: KeyboardEvent) => boolean
}

/** The switch for previews, and its key. */
export function useAddDialogPreviewToggle(enabled: boolean): PreviewToggle {
  const t = useTranslation()
  const on = usePageValue(wantsPreview)
  const combo = useEffectiveCombo(command)
  return {
    toggle: enabled && (
      <ToolbarIconButton
        icon={PanelRight}
        label={t('taskDetail.addDialog.provider.preview')}
        tip={t(on ? 'taskDetail.addDialog.provider.previewHide' : 'taskDetail.addDialog.provider.previewShow')}
        shortcut={command}
        aria-pressed={on}
        onClick={togglePreview}
      />
    ),
    shortcut(event) {
      if (!enabled || !combo || !matchesCombo(event.nativeEvent, combo)) return false
      event.preventDefault()
      togglePreview()
      return true
    },
  }
}
