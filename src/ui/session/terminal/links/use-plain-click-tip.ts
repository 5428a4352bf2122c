/*
 * Offers links by plain click to people who open them with a modifier key. The returned function
 * gets the event of an opened link, decides from two settings whether the tip is still news,
 * records that it was shown, and shows a toast without a time limit. Its buttons turn the setting
 * on at once or lead to the place where it is found.
 */
import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { use } from 'react'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { PageDirectoryContext } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { findSettingLocation } from '#ui/foundation/settings/settings-entries.ts'
import { plainClickLinksKey, useSetPlainClickLinks } from '../settings/terminal-plain-click-setting.ts'

const tipShownKey = 'terminal.plainClickTipShown'

/** Tells people once, after they have opened a link with a modifier key, that a plain click can do it. */
export function usePlainClickTip(): (event: MouseEvent) => void {
  const t = useTranslation()
  const pages = use(PageDirectoryContext)
  // Without a router the tip still works and only lacks the button that leads to the settings.
  const router = useRouter({ warn: false }) as AnyRouter | undefined
  const plainClick = useSettingWithLocal(plainClickLinksKey)
  const tipShown = useSettingWithLocal(tipShownKey)
  const { mutate: store } = useSetSetting()
  const setPlainClickLinks = useSetPlainClickLinks()

  return ({ ctrlKey, metaKey, shiftKey }) => {
    // While either setting is loading, nothing is shown and nothing is stored, so a later click
    // can still bring the tip.
    const isNews = plainClick.loaded && tipShown.loaded && plainClick.value !== true && tipShown.value !== true
    // Ctrl+click or Cmd+click brings the tip; the same click with Shift held doesn't.
    if (!isNews || !(ctrlKey || metaKey) || shiftKey) return
    // Stored as soon as the tip is shown, not when a button is pressed, so ignoring it is enough
    // to be rid of it.
    store({ key: tipShownKey, value: JSON.stringify(true) })
    const setting = pages && findSettingLocation(pages, [], 'terminal.plain-click-links')
    toast.info({
      id: 'terminal-plain-click-tip',
      duration: Infinity,
      title: t('terminal.plainClickTip.title'),
      message: t('terminal.plainClickTip.message', { mod: modifierKeyLabel }),
      actions: [
        {
          label: t('terminal.plainClickTip.turnOn'),
          emphasis: 'primary',
          effect: 'in-place',
          onClick: () => setPlainClickLinks(true),
        },
        ...(setting && router
          ? [
              {
                label: t('terminal.plainClickTip.showSetting'),
                effect: 'leaves' as const,
                onClick: () => logFailure('opening the settings', toPlace(router, 'settings', setting)),
              },
            ]
          : []),
      ],
    })
  }
}
