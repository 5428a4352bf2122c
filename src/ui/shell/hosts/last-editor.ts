import { useCallback } from 'react'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

const key = 'editor.lastUsed'

/** The editor in which something was opened last, or `defaultApp`. It counts where the person has pinned none. */
export const useLastEditor = (): unknown => useSettingWithLocal(key).value

export function useNoteLastEditor(): (editorId: string) => void {
  const { mutate: store } = useSetSetting()
  return useCallback((editorId) => store({ key, value: JSON.stringify(editorId) }), [store])
}
